/*
 * Gives bytes as hex text with a blank between them.
 */
#pragma once

#include "Base/Bytes.h"

// As in "30 03 02 01 05".
inline std::string Hex(kelvorn::TByteView bytes) {
  return kelvorn::BytesToHex(bytes, ' ');
}
