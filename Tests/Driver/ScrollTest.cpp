// Cursors that move, and bookmarks.
#include "Cursor.h"

namespace {

TEST(Scroll, FollowsThePositioningTableOfOdbc) {
  constexpr SQLLEN kMost = std::numeric_limits<SQLLEN>::max();
  // One walk over 10 rows.
  const struct {
    SQLULEN Size;
    SQLSMALLINT Orientation;
    SQLLEN Offset;
    TIds Rows;
    std::string Warning = {};
  } steps[] = {
      {3, SQL_FETCH_PRIOR, 0, {}},
      {3, SQL_FETCH_RELATIVE, 0, {}},
      {3, SQL_FETCH_NEXT, 0, {1, 2, 3}},
      {2, SQL_FETCH_NEXT, 0, {4, 5}},  // behind the rowset of the old size
      {4, SQL_FETCH_PRIOR, 0, {1, 2, 3, 4}, "01S06"},
      {4, SQL_FETCH_PRIOR, 0, {}},
      {2, SQL_FETCH_RELATIVE, 3, {3, 4}},
      {2, SQL_FETCH_PRIOR, 0, {1, 2}},
      {2, SQL_FETCH_RELATIVE, -1, {}},
      {3, SQL_FETCH_ABSOLUTE, 2, {2, 3, 4}},
      {3, SQL_FETCH_RELATIVE, 0, {2, 3, 4}},
      {3, SQL_FETCH_RELATIVE, -3, {1, 2, 3}, "01S06"},
      {3, SQL_FETCH_RELATIVE, 1, {2, 3, 4}},
      {3, SQL_FETCH_RELATIVE, -4, {}},
      {3, SQL_FETCH_LAST, 0, {8, 9, 10}},
      {3, SQL_FETCH_NEXT, 0, {}},
      {3, SQL_FETCH_RELATIVE, 0, {}},
      {3, SQL_FETCH_PRIOR, 0, {8, 9, 10}},
      {3, SQL_FETCH_RELATIVE, kMost, {}},
      {3, SQL_FETCH_RELATIVE, -2, {9, 10}},
      {3, SQL_FETCH_ABSOLUTE, -10, {1, 2, 3}},
      {3, SQL_FETCH_ABSOLUTE, -11, {}},
      {3, SQL_FETCH_ABSOLUTE, -kMost - 1, {}},
      {1, SQL_FETCH_NEXT, 0, {1}},
      {1, SQL_FETCH_ABSOLUTE, 0, {}},
      {1, SQL_FETCH_ABSOLUTE, 11, {}},
      {12, SQL_FETCH_PRIOR, 0, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, "01S06"},
      {12, SQL_FETCH_ABSOLUTE, -11, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, "01S06"},
      {12, SQL_FETCH_LAST, 0, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {1, SQL_FETCH_FIRST, 0, {1}},
  };
  const TTableClient client(10);
  for (const SQLULEN type : kScrollable) {
    TCursor cursor(client, type, 1);
    for (const auto& step : steps) {
      SCOPED_TRACE(testing::Message() << "cursor " << type << ", step " << &step - steps);
      cursor.Set(SQL_ATTR_ROW_ARRAY_SIZE, step.Size);
      ASSERT_EQ(cursor.Scroll(step.Orientation, step.Offset), step.Rows);
      EXPECT_EQ(cursor.State(), step.Warning);
      TStatuses statuses(step.Rows.size(), SQL_ROW_SUCCESS);
      statuses.resize(step.Size, SQL_ROW_NOROW);
      EXPECT_EQ(cursor.Statuses(step.Size), statuses);
      if (step.Rows.empty())
        EXPECT_EQ(FailureOf([&] { cursor.Text(3); }), "24000");
      else
        EXPECT_EQ(cursor.Text(3), "x" + std::to_string(cursor.Get(SQL_ATTR_ROW_NUMBER)));
    }
  }
}

TEST(Scroll, FindsNothingInAnEmptyResult) {
  const TTableClient client(1);
  for (const SQLULEN type : kScrollable) {
    TCursor cursor(client, type, 2, "SELECT * FROM t WHERE id < 0");
    for (const int orientation : {SQL_FETCH_LAST, SQL_FETCH_PRIOR, SQL_FETCH_FIRST, SQL_FETCH_NEXT})
      EXPECT_EQ(cursor.Scroll(orientation), TIds{});
  }
}

TEST(Scroll, EndsAtTheRowLimit) {
  const TTableClient client(100);
  for (const SQLULEN type : kScrollable) {
    TCursor cursor(client, type, 2, "");
    cursor.Set(SQL_ATTR_MAX_ROWS, 5);
    cursor.Execute("SELECT * FROM t ORDER BY id");
    EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), (TIds{4, 5}));
  }
}

TEST(Scroll, KeepsTheRowsOfAStaticCursorAndTheResultsBehindThem) {
  const TTableClient client(3);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "SELECT * FROM t; SELECT 7, 'a' UNION SELECT 8, 'b'");
  client.Run("DELETE FROM t");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), TIds{3});
  EXPECT_EQ(SQLMoreResults(cursor.Handle()), SQL_SUCCESS);
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), TIds{7});
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), TIds{8});
}

TEST(Scroll, FailsTheExecutionWhoseRowsEndInAnError) {
  const TTableClient client(3);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "");
  EXPECT_EQ(FailureOf([&] { cursor.Execute("SELECT seq, (SELECT id FROM t WHERE id < seq) FROM seq_1_to_5"); }),
            "HY000");
  cursor.Execute("SELECT 7, 'a'");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_LAST), TIds{7});
}

TEST(Scroll, MovesThroughCatalogResults) {
  const TClient client;
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "");
  SQLFreeStmt(cursor.Handle(), SQL_UNBIND);
  cursor.Check(SQLGetTypeInfo(cursor.Handle(), SQL_ALL_TYPES));
  const TTextRows rows = cursor.Rows();
  for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
    ASSERT_EQ(cursor.Scroll(SQL_FETCH_PRIOR).size(), 1u);
    EXPECT_EQ(cursor.Text(1), row->front());
  }
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_PRIOR), TIds{});
}

TEST(Scroll, GoesOnlyForwardWhenAskedTo) {
  const TTableClient client(5);
  TCursor cursor(client, SQL_CURSOR_FORWARD_ONLY, 2);
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), (TIds{1, 2}));
  EXPECT_EQ(FailureOf([&] { cursor.Scroll(SQL_FETCH_FIRST); }), "HY106");
  EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), (TIds{3, 4}));
  EXPECT_EQ(cursor.Get(SQL_ATTR_ROW_NUMBER), 3u);
}

TEST(Bookmarks, LeadBackToTheirRows) {
  const TTableClient client(100);
  for (const SQLULEN type : kScrollable) {
    TCursor cursor(client, type, 2);
    cursor.Scroll(SQL_FETCH_ABSOLUTE, 4);
    const uint64_t fifth = cursor.Bookmark[1];
    EXPECT_EQ(cursor.BookmarkLength[1], 8);
    cursor.Scroll(SQL_FETCH_LAST);
    EXPECT_EQ(cursor.ScrollTo(fifth), (TIds{5, 6}));
    EXPECT_EQ(cursor.Bookmark[0], fifth);
    EXPECT_EQ(cursor.ScrollTo(fifth, -5), TIds{});
    EXPECT_EQ(cursor.ScrollTo(fifth, 96), TIds{});
    EXPECT_EQ(cursor.ScrollTo(fifth, 50), (TIds{55, 56}));
    for (const uint64_t none : {uint64_t{0}, uint64_t{101}, fifth + (uint64_t{1} << 32)})
      EXPECT_EQ(FailureOf([&] { cursor.ScrollTo(none); }), "HY111");
    EXPECT_EQ(cursor.Scroll(SQL_FETCH_NEXT), (TIds{57, 58})) << "a bad bookmark moves nothing";
  }
}

TEST(Bookmarks, AreThereOnForwardOnlyCursorsAndThroughGetData) {
  const TTableClient client(3);
  TCursor cursor(client, SQL_CURSOR_FORWARD_ONLY, 2);
  cursor.Scroll(SQL_FETCH_NEXT);
  EXPECT_EQ(cursor.Bookmark[1], 2u);
  cursor.Scroll(SQL_FETCH_NEXT);
  uint64_t bookmark = 0;
  SQLLEN length = 0;
  cursor.Check(SQLGetData(cursor.Handle(), 0, SQL_C_VARBOOKMARK, &bookmark, sizeof bookmark, &length));
  EXPECT_EQ(bookmark, 3u);
  EXPECT_EQ(length, 8);
  EXPECT_EQ(FailureOf([&] { cursor.Check(SQLGetData(cursor.Handle(), 0, SQL_C_BINARY, &bookmark, 4, &length)); }),
            "HY003");
}

TEST(Bookmarks, StandInForTheOffsetInOdbc2) {
  const TClient client({}, SQL_OV_ODBC2);
  TCursor cursor(client, SQL_CURSOR_STATIC, 1, "");
  cursor.Set(SQL_ATTR_USE_BOOKMARKS, SQL_UB_ON);
  cursor.Set(SQL_ROWSET_SIZE, 2);
  BOOKMARK bookmarks[2] = {};
  cursor.Check(SQLBindCol(cursor.Handle(), 0, SQL_C_BOOKMARK, bookmarks, 0, nullptr));
  cursor.Execute("SELECT seq, 'a' FROM seq_11_to_19");
  const auto fetch = [&](SQLUSMALLINT orientation, SQLLEN offset) {
    cursor.Check(SQLExtendedFetch(cursor.Handle(), orientation, offset, &cursor.Fetched, cursor.Status));
    return TIds(cursor.Id, cursor.Id + cursor.Fetched);
  };
  EXPECT_EQ(fetch(SQL_FETCH_ABSOLUTE, 3), (TIds{13, 14}));
  EXPECT_EQ(fetch(SQL_FETCH_BOOKMARK, bookmarks[1]), (TIds{14, 15}));
  cursor.Set(SQL_ATTR_FETCH_BOOKMARK_PTR, &bookmarks[1]);
  EXPECT_EQ(fetch(SQL_FETCH_BOOKMARK, 1), (TIds{16, 17}));
}

}  // namespace
