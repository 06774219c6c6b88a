// A record set in a database of its own.
#pragma once

#include <gtest/gtest.h>

#include "Engine.h"
#include "RecordSet/MyRecordSet.h"

struct TRecordSetTest : testing::Test, TTestDatabase {
  using TTestDatabase::TTestDatabase;

  // One value of each of the rows that are left.
  std::string Rest(size_t field = 0) {
    std::string text;
    while (records.GetNextRecord()) text.append(records.Row()[field].Text()) += ' ';
    return text;
  }

  rynx::TMyMapRules rules;
  rynx::TFieldContext context{rules};
  rynx::TZnRecordSet records{Connection, Command};
};
