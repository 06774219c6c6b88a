// The users' page of keywords stays true.
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "Form.h"

TEST(KeywordsPage, HasEachKeywordWithItsNamesAndItsDefault) {
  std::set<std::string> known;
  for (const setup::TField& field : setup::Fields()) {
    const auto cell = [](std::span<const std::string_view> words) {
      std::string text;
      for (const std::string_view word : words)
        if (!word.empty()) text.append(text.empty() ? " `" : ", `").append(word) += '`';
      return text + " |";
    };
    const std::string usual = field.Normalize({});
    const std::string_view defaults[] = {usual};
    known.insert('|' + cell(std::span(field.Names).first(1)) + cell(std::span(field.Names).subspan(1)) +
                 cell(defaults));
  }

  std::set<std::string> listed;  // the rows without their meanings
  std::ifstream page(KEYWORDS_PAGE);
  for (std::string line; std::getline(page, line);)
    if (line.starts_with("| `")) listed.insert(line.substr(0, line.rfind('|', line.size() - 2) + 1));
  EXPECT_EQ(listed, known);
}
