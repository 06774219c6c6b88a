// Reads and writes ASN.1 structures by their descriptions.
#pragma once

#include <iosfwd>

#include "ASN1/LexemInfo.h"

namespace kelvorn {

class TKvASN1Compiler {
 public:
  // Begins an empty structure, to be filled and built.
  void Parse(TKvASN1Description description);

  // Whether the data fit the description. The data must outlive the elements. What follows the described elements is
  // ignored. A header that does not fit into its surroundings fails with seWrongDataFormat.
  bool Parse(TKvASN1Description description, TByteView data);
  bool Parse(TKvASN1Description description, TBytes&& data) = delete;
  // The same for the rest of a stream, of which the compiler keeps a copy. Only AsStreamInfo refers to the stream.
  bool Parse(TKvASN1Description description, std::istream& stream);

  // The encoding of the present elements, in the description's order.
  TBytes Build();

  // The first element of the structure, and the search from outside it.
  TKvLexemInfo& Root() { return *Tree().Children().front(); }
  TKvLexemInfo& operator[](std::string_view name) { return GetValueByName(name); }
  TKvLexemInfo& GetValueByName(std::string_view name) { return Tree().GetValueByName(name); }

 private:
  TKvLexemInfo& Tree();

  std::unique_ptr<TKvLexemInfo> tree_;
  TBytes streamData_;
};

}  // namespace kelvorn
