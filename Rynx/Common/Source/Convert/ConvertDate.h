// Dates and times, as sources and as destinations.
#pragma once

#include "Convert/Converter.h"
