// A message in a stream, read without its content.
#pragma once

#include "CMS/Content.h"

namespace kelvorn {

class TKvCMSOutline {
 public:
  // Reads one element of DER and leaves the stream behind it. The path has the identifiers of the elements that lead
  // to the content, each the first such inside the one before. Fails with seWrongDataFormat.
  TKvCMSOutline(std::istream& stream, TByteView path);

  TBytes Encoding;        // in which the content is empty
  TKvStreamInfo Content;  // without a stream when the message has none

 private:
  void ReadElement(TKvStreamInfo& rest, TByteView& path);
};

}  // namespace kelvorn
