// Byte strings and binary large objects.
#pragma once

#include "Convert/Converter.h"
