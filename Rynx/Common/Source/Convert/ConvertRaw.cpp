#include "Convert/ConvertRaw.h"

namespace rynx {

using kelvorn::TByteView;

TConvertStatus PutBytesAsText(TDataType source, TDataType dest, TConvertInfo& info, TByteView bytes) {
  if (source == dtBlob && IsWide(dest))
    bytes = bytes.first(bytes.size() / 2 * 2);
  else if (source != dtBlob && !HasCount(source))
    bytes = bytes.first(kelvorn::AsText(bytes).find_last_not_of('\0') + 1);
  return PutRaw(dest, info, bytes, csStringTruncated);
}

}  // namespace rynx
