// All built-in converters. It takes long to compile: include it only to register them.
#pragma once

#include "Convert/ConvertDate.h"
#include "Convert/ConvertNumber.h"
#include "Convert/ConvertRaw.h"
#include "Convert/ConvertText.h"
#include "Convert/ConvertVariant.h"

namespace rynx {

struct TDataConverters {
  template <TDataType Source, TDataType Dest>
  static constexpr TConvertProcedure Between = &Convert<Source, Dest>;

  // For two types whose values are the same bytes. What a pointer leads to is only borrowed.
  template <class T>
  static TConvertStatus Copy(TConvertInfo& info) {
    return PutValue(info, kelvorn::Load<T>(info.Source));
  }
  static constexpr TConvertProcedure CopyByte = Copy<int8_t>, CopyInt16 = Copy<int16_t>, CopyInt32 = Copy<int32_t>,
                                     CopyInt64 = Copy<int64_t>, CopyPtr = Copy<void*>;
};

}  // namespace rynx
