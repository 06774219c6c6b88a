#pragma once

#include <gtest/gtest.h>

#include "Base/Bytes.h"
#include "ErrorOf.h"

// What is cut off anywhere has to be refused as seWrongDataFormat. What has a changed byte may fail in any way of
// ours. Each sits in a block of memory of its exact size, so that the address sanitizer sees every step outside.
template <class TRead>
void ReadDamaged(const kelvorn::TBytes& sound, TRead read) {
  for (size_t size = 0; size < sound.size(); ++size) {
    const kelvorn::TBytes start(sound.begin(), sound.begin() + size);
    EXPECT_EQ(ErrorOf([&] { read(start); }), kelvorn::seWrongDataFormat) << size;
  }
  for (size_t i = 0; i < sound.size(); ++i) {
    kelvorn::TBytes changed = sound;
    changed[i] ^= 0x81;
    ErrorOf([&] { read(changed); });
  }
}
