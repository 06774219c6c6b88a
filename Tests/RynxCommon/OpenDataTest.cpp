// Stored rows from opening to closing, with their clones and bookmarks.
#include "Data/DataHelper.h"
#include "StoredRows.h"

using namespace rynx;

namespace {

class OpenData : public testing::Test {
 protected:
  TRowSource Source() {
    return {.Prepare = [this] { log += "prepare "; },
            .UnPrepare = [this] { log += "unprepare "; },
            .Open = [this] { log += "open ", rest = letters; },
            .Close = [this] { log += "close "; },
            .InitFields = [] { return TFieldDescs{Field("NAME", dtAStr)}; },
            .Fetch =
                [this](TMemData& data) {
                  data.AppendRecord(Record({std::string(rest.substr(0, 1))}));
                  rest.remove_prefix(1);
                  return !rest.empty();
                }};
  }

  std::string log;
  std::string_view letters = "cadb", rest;
  TMemData data{Source()};
};

}  // namespace

TEST_F(OpenData, KeepsFilterAndOrderForTheNextOpening) {
  data.Events().OnGetCachedFields = [](TFieldDescs& fields) {
    fields.push_back(Field("name", dtInt32));
    fields.back().FieldDescKind = fdkCalculated;
  };
  data.Events().OnFieldsChanged = [&] { log += std::to_string(data.Fields().size()) + ' '; };
  data.Events().OnAppend = [&] { log += "append "; };
  data.SetFilterText("NAME <> 'd'");
  data.SetIndexFieldNames("NAME");
  data.Open();
  data.Open();
  EXPECT_EQ(Shown(data), "abc");
  EXPECT_EQ(data.Fields()[1].Name, "name_1");
  EXPECT_EQ(data.Fields()[1].ActualFieldNo, 1);

  TRecordBuffer stale = data.AllocRecBuf();
  letters = "zdy";
  data.Reopen();
  EXPECT_EQ(Shown(data), "yz");
  EXPECT_EQ(MessageOf([&] { data.AppendRecord(stale); }), "The record buffer was made for other fields");
  data.Prepare();
  data.Close();
  EXPECT_TRUE(data.Bof() && data.Eof());
  data.UnPrepare();
  EXPECT_EQ(log, "open 2 0 close open 2 prepare close 0 unprepare ");
}

TEST_F(OpenData, IsClosedWhenOpeningFails) {
  data.SetFilterText("SIZE > 1");
  EXPECT_EQ(MessageOf([&] { data.Open(); }), "Field SIZE not found");
  EXPECT_FALSE(data.Active());
  EXPECT_EQ(log, "open close ");
  EXPECT_EQ(data.FilterText(), "SIZE > 1");
}

TEST_F(OpenData, BookmarksFollowTheirRowsAndThenTheirNumbers) {
  data.Open();
  const TRecBookmark none = data.GetBookmark();
  data.SetRecordNo(1);
  const TRecBookmark c = data.GetBookmark();
  data.SetRecordNo(4);
  const TRecBookmark b = data.GetBookmark();
  EXPECT_TRUE(data.CompareBookmarks(&c, &b) < 0);
  EXPECT_TRUE(data.CompareBookmarks(nullptr, &b) > 0);
  data.SetIndexFieldNames("NAME");
  EXPECT_TRUE(data.CompareBookmarks(&c, &b) > 0);
  data.SetToBookmark(c);
  data.SetToBookmark(none);
  data.SetToBookmark({0, 0, 5});
  EXPECT_EQ(Shown(data), "ab[c]d");
  data.SetFilterText("NAME < 'c'");
  EXPECT_TRUE(data.BookmarkValid(b));
  EXPECT_FALSE(data.BookmarkValid(c) || data.BookmarkValid(none));

  data.Reopen();
  EXPECT_TRUE(data.CompareBookmarks(&c, &b) < 0);
  EXPECT_TRUE(data.BookmarkValid(c) && !data.BookmarkValid(b));
  data.SetToBookmark(c);
  EXPECT_EQ(Shown(data), "[a]b");
}

TEST_F(OpenData, ClonesShareTheRowsButNotThePosition) {
  data.Open();
  TMemData clone;
  clone.BindData(data);
  clone.SetRecordNo(4);
  data.SetRecordNo(1);
  clone.SetFilterText("NAME = 'a'");
  data.SetIndexFieldNames("NAME");
  EXPECT_EQ(Shown(data) + ' ' + Shown(clone), "ab[c]d a[b]cd");
  data.DeleteRecord(clone.CurrentItem());
  EXPECT_EQ(Shown(clone), "[a]cd");
  clone.Close();
  EXPECT_TRUE(data.Active() && !clone.Cloned() && clone.Fields().empty());
  EXPECT_EQ(Shown(data), "a[c]d");
}

TEST_F(OpenData, ClosesItsClonesOrTellsThem) {
  data.Open();
  TMemData first, second;
  auto third = std::make_unique<TMemData>();
  first.BindData(data);
  second.BindData(first);
  third->BindData(data);
  third->Events().OnClose = [&] { log += "told ", third.reset(); };
  const TMemData moved = std::move(second);
  data.Close();
  EXPECT_FALSE(first.Active() || moved.Active());
  EXPECT_EQ(log, "open told close ");

  TMemData source = Letters("ab");
  first.BindData(source);
  source = Letters("c");
  EXPECT_FALSE(first.Active());
}

TEST_F(OpenData, HasItsOwnSourceAgainAfterItWasAClone) {
  data.SetFilterText("NAME <> 'd'");
  for (const bool isClosedBySource : {false, true}) {
    TMemData source = Letters("xy");
    data.BindData(source);
    EXPECT_EQ(Shown(data), "xy");
    isClosedBySource ? source.Close() : data.Close();
    EXPECT_FALSE(data.Active());
    data.Open();
    data.FetchAll();
    EXPECT_EQ(Shown(data), "cab");
  }
}

TEST_F(OpenData, TellsACloneThatStaysEachTime) {
  TMemData clone;
  data.Open();
  clone.BindData(data);
  clone.Events().OnClose = [&] { log += "told ", data.Close(); };
  data.Reopen();
  data.Close();
  data.Close();
  EXPECT_EQ(log, "open told close open told close ");
}

TEST_F(OpenData, IsHandedToAnother) {
  data.Open();
  data.GetNextRecord();
  TMemData dest = Letters("xy");
  data.MoveData(dest);
  EXPECT_TRUE(!data.Active() && data.Fields().empty() && !dest.Cloned());
  dest.FetchAll();
  EXPECT_EQ(Shown(dest), "[c]adb");
}

TEST(KeysOnly, AreLoadedBeforeTheyAreEdited) {
  TMemData data(
      TRowSource{.InitFields = [] { return TFieldDescs{Field("NAME", dtAStr)}; },
                 .CheckFetched = [](TMemData& data, TItem item) { data.LoadRecord(item, Record({"all"})); }});
  data.Open();
  data.SetToItem(data.AppendKeys(Record({std::nullopt}).Values()));
  TRecordBuffer buffer = data.AllocRecBuf();
  data.EditRecord(buffer);
  EXPECT_EQ(buffer.GetField(0), "all");
}

TEST(DataHelper, BuildsAndReadsRows) {
  TMemData data({Field("NAME", dtWStr, 3), Field("SIZE", dtInt16)});
  TDataHelper helper(data);
  EXPECT_FALSE(helper.NextRecord());
  helper.SetFieldValue(1, "first");
  helper.SetFieldValue(2, "7");
  helper.AppendRecord();
  helper.InitRecord();
  helper.AppendRecord();
  data.SetToBegin();
  ASSERT_TRUE(helper.NextRecord());
  EXPECT_EQ(helper.GetFieldValue(1).ToText(), "fir");
  EXPECT_TRUE(helper.GetFieldValue(2).Is<int64_t>());
  ASSERT_TRUE(helper.NextRecord());
  EXPECT_TRUE(helper.GetFieldValue(1).IsNull());
  EXPECT_FALSE(helper.NextRecord());
}

TEST(DataHelper, CountsTheFieldsOfItsBufferFromOne) {
  TMemData data(TRowSource{.InitFields = [] { return TFieldDescs{Field("NOTE", dtMemo)}; }});
  TDataHelper helper(data);
  EXPECT_THROW(helper.SetFieldValue(1, "early"), kelvorn::Exception);
  data.Open();
  helper.AllocBuffer();
  for (const size_t fieldNo : {0, 2}) {
    EXPECT_THROW(helper.SetFieldValue(fieldNo, "none"), kelvorn::Exception);
    EXPECT_THROW(helper.GetFieldValue(fieldNo), kelvorn::Exception);
  }
  for (const char* note : {"first", "second"}) {
    helper.SetFieldValue(1, note);
    helper.AppendRecord();
  }
  data.SetToBegin();
  ASSERT_TRUE(helper.NextRecord());
  EXPECT_EQ(helper.GetFieldValue(1).ToText(), "first");
}
