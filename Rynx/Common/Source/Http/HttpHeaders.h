// The fields of an HTTP head, in their order.
#pragma once

#include "Base/KeyValueList.h"

namespace rynx {

class TKvWebHeaderCollection : public kelvorn::TStrValueStringList {
 public:
  // As they travel: "name: value" and CR LF for each.
  std::string ToString() const { return Lines(": "); }

  // As they are stored: "name=value" on each line. A line without "=" is a name.
  std::string Text() const { return Lines("="); }
  void SetText(std::string_view text);

 private:
  std::string Lines(std::string_view separator) const;
};

using TKvWebResponseHeaderCollection = TKvWebHeaderCollection;

// The fields that a caller adds to a request. It refuses those that the request writes from its properties.
class TKvWebRequestHeaderCollection : public TKvWebHeaderCollection {
 public:
  // Takes the place of that check, and refuses a field by throwing.
  std::function<void(std::string_view key, const std::string& value)> OnCheckNewHeader;

 protected:
  void BeforeInsert(std::string_view key, const std::string& value) override;
};

}  // namespace rynx
