// Texts, memos and GUIDs.
#pragma once

#include "Convert/Converter.h"
