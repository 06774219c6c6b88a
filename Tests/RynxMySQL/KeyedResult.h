// A query with all that is known of its result.
#pragma once

#include "Engine.h"
#include "RecordSet/MySQLGenerator.h"

// Describes a query, finds its keys and then fetches its rows, so that a test sees all three for
// the same text.
struct TKeyedResult {
  TKeyedResult(TTestDatabase& database, std::string_view sql, const rynx::TKeySettings& settings = {})
      : Source{Fields, Keys, rynx::TSQLParser(sql)} {
    Fields = DescribeFields(database.Command.Describe(sql), {rynx::TMyMapRules()});
    // The key search needs the described fields, so it comes after them.
    Keys = GetKeyAndDataFields(database.Command, Source.Query, Fields, settings);
    for (database.Command.Execute(sql); database.Command.Fetch();) {
      records_.emplace_back(database.Command.Row());
      Rows.push_back(records_.back().Values());
    }
  }

  // Turns indexes into Fields into names, in the order given, and an empty list into an empty
  // text.
  std::string Names(const std::vector<size_t>& fields) const {
    return kelvorn::Join(fields, ",", [this](size_t i) { return Fields[i].Name; });
  }

  rynx::TMySQLFieldDescs Fields;
  rynx::TKeyAndDataFields Keys;
  rynx::TGeneratorSource Source;
  std::vector<std::vector<rynx::TWireValue>> Rows;

 private:
  std::vector<rynx::TRecord> records_;
};
