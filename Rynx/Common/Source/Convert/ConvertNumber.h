// Numbers, booleans and variants as sources, numbers as destinations.
#pragma once

#include "Convert/Converter.h"
