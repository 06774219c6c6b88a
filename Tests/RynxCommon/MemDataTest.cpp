/*
 * Checks the in-memory row store: fetching on demand, moving, editing, sorting, filtering and
 * searching. The first test drives the store and a plain sorted list through the same random steps
 * and compares them after each one; the others pin down single rules with small data. Rows have
 * two numbers: an item that stays with the row for life, and a record number that depends on order
 * and filters. Record numbers count from 1, with 0 before the first row and one more than the
 * count behind the last. In the expected strings, brackets mark the current row.
 */
#include "Data/MemData.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Base/Errors.h"
#include "StoredRows.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

// The order matters: the model compares Values[2] for the sort by NAME, and the sort texts are
// checked against these indexes.
TFieldDescs Fields() {
  return {Field("ID", dtInt32), Field("Order Date", dtODBCDate), Field("NAME", dtAStr)};
}

// The same rows in a plain list.
struct TModel {
  struct TRow {
    TItem Item;
    TValues Values;
  };
  std::vector<TRow> Rows;
  // Counts from 1; 0 is before the first row and Rows.size() + 1 behind the last.
  size_t Position = 0;
  bool IsSorted = false;  // by NAME, descending

  // Equal names fall back to the item number, so the order is total and both sides must agree on
  // each place. An empty optional is less than any value, so in the descending order nulls come
  // last.
  bool IsBefore(const TRow& a, const TRow& b) const {
    if (IsSorted && a.Values[2] != b.Values[2]) return a.Values[2] > b.Values[2];
    return a.Item < b.Item;
  }
  void Insert(TRow row) {
    const auto before = [this](const TRow& a, const TRow& b) { return IsBefore(a, b); };
    const auto at = std::upper_bound(Rows.begin(), Rows.end(), row, before);
    // A row put at or before the current one pushes it on: at Position 3 an insert at index 2
    // gives 4, one at index 3 changes nothing. This needs the iterator, which the insert below
    // makes invalid.
    Position += static_cast<size_t>(at - Rows.begin()) < Position;
    Rows.insert(at, std::move(row));
  }
  void Erase(size_t index) {
    // Erasing the current row leaves the position on the row before it: at Position 3, erasing
    // index 2 gives 2. Erasing the first row while on it gives 0.
    Position -= index < Position;
    Rows.erase(Rows.begin() + static_cast<ptrdiff_t>(index));
  }
  // Items start at 1, so 0 can mean that there is no current row.
  TItem Current() const { return Position > 0 && Position <= Rows.size() ? Rows[Position - 1].Item : 0; }
  // An item that is not in the list, such as 0, leaves the position alone.
  void MoveTo(TItem item) {
    for (size_t i = 0; i < Rows.size(); ++i)
      if (Rows[i].Item == item) Position = i + 1;
  }
};

}  // namespace

TEST(MemData, DoesWhatAPlainListDoes) {
  // The fixed seed makes each run take the same steps, so the step number in a failure is enough
  // to repeat it.
  std::mt19937 random(7);
  const auto upTo = [&random](size_t limit) { return static_cast<size_t>(random() % (limit + 1)); };
  const auto values = [&] {
    // Null and the empty text must stay distinct, a zero byte must not end a text, and 300
    // characters check a long one.
    const TValues names = {std::nullopt, "", "a", "ab", "\0b"s, std::string(300, 'x')};
    return TValues{std::to_string(random()), std::nullopt, names[upTo(names.size() - 1)]};
  };

  TModel model;
  size_t toFetch = 500;
  TItem lastItem = 0;
  const auto append = [&](TMemData& data) {
    const TValues row = values();
    // Both overloads must store the same row and draw from one sequence of items.
    const TItem item = upTo(1) ? data.AppendRecord(Record(row)) : data.AppendRecord(Record(row).Values());
    EXPECT_EQ(item, ++lastItem);
    model.Insert({item, row});
  };
  // Called when the store needs more rows. It may add none and still return true, so the store has
  // to ask again; false comes with the last of the 500 rows. Its parameter hides the outer data,
  // which is still being built at this point.
  TMemData data(Fields(), [&](TMemData& data) {
    for (size_t i = std::min(upTo(3), toFetch); i > 0; --i, --toFetch) append(data);
    return toFetch > 0;
  });

  for (int step = 0; step < 5000; ++step) {
    SCOPED_TRACE(step);
    // Half of the time this picks the current row, where the position is most easily lost.
    // Otherwise the index may be one past the end, which gives item 0 and turns a change into a
    // mere move.
    const size_t index = upTo(1) && model.Current() ? model.Position - 1 : upTo(model.Rows.size());
    const TItem item = index < model.Rows.size() ? model.Rows[index].Item : 0;
    const size_t kind = upTo(6);
    if (step % 500 == 499) {
      // Sorting is switched at steps 499, 999 and so on. The old flag is read here, so a sorted
      // store gets the empty text.
      data.SetIndexFieldNames(model.IsSorted ? "" : "NAME DESC BIN");
      const TItem current = model.Current();
      model.IsSorted = !model.IsSorted;
      std::sort(model.Rows.begin(), model.Rows.end(),
                [&](const auto& a, const auto& b) { return model.IsBefore(a, b); });
      model.MoveTo(current);
    } else if (kind == 0 && step > 300) {
      // An append first brings in all rows still to come, so the early steps leave it out to let
      // fetching happen bit by bit.
      append(data);
    } else if (kind == 1 && item) {
      const TValues row = values();
      data.UpdateRecord(item, Record(row));
      // Must be read before Erase, which moves the position off the row. An updated row may change
      // its place, and the position has to follow it.
      const TItem current = model.Current();
      model.Erase(index);
      model.Insert({item, row});
      if (current == item) model.MoveTo(item);
    } else if (kind == 2 && item) {
      EXPECT_TRUE(data.DeleteRecord(item));
      EXPECT_FALSE(data.DeleteRecord(item));
      model.Erase(index);
      EXPECT_FALSE(data.GetRecord(item));
      EXPECT_FALSE(data.SetToItem(item));
    } else if (kind == 3 && item) {
      EXPECT_TRUE(data.SetToItem(item));
      model.MoveTo(item);
    } else {
      // Record number to go to: one on, one back but not below 0, where the unsigned value would
      // wrap, or a random one from 0 up to the count.
      const size_t to = kind == 4 ? model.Position + 1 : kind == 5 ? model.Position - (model.Position > 0) : index;
      const bool found = kind == 4 ? data.GetNextRecord() : kind == 5 ? data.GetPriorRecord() : data.SetRecordNo(to);
      model.Position = std::min(to, model.Rows.size() + 1);  // fetching may have made it longer
      EXPECT_EQ(found, model.Current() != 0);
    }

    ASSERT_EQ(data.RecordCount(), model.Rows.size());
    ASSERT_EQ(data.RecordNo(), model.Position);
    ASSERT_EQ(data.CurrentItem(), model.Current());
    // Comparing all rows is slow, so it is done only every 50 steps; the cheap checks above run
    // each time.
    if (step % 50 != 0) continue;
    for (size_t i = 0; i < model.Rows.size(); ++i) {
      ASSERT_EQ(data.ItemAt(i + 1), model.Rows[i].Item);
      ASSERT_EQ(data.RecordNoOf(model.Rows[i].Item), i + 1);
      ASSERT_EQ(ValuesOf(*data.GetRecord(model.Rows[i].Item)), model.Rows[i].Values);
    }
  }
  EXPECT_EQ(toFetch, 0u);
}

TEST(MemData, FetchesNoMoreThanItNeeds) {
  int fetched = 0;
  TMemData data(Fields(), [&](TMemData& data) {
    // The tenth row still returned true, so the end shows only on the eleventh call, which adds
    // nothing.
    if (fetched == 10) return false;
    data.AppendRecord(Record({std::to_string(++fetched)}));
    return true;
  });
  EXPECT_EQ(fetched, 0);
  // With nothing fetched yet, the store must not claim to be at its end.
  EXPECT_TRUE(data.Bof() && !data.Eof());
  EXPECT_TRUE(data.GetNextRecord());
  EXPECT_FALSE(data.Bof() || data.Eof());
  EXPECT_EQ(fetched, 1);
  // Three more rows are enough to reach number 4, and going back needs none.
  EXPECT_TRUE(data.SetRecordNo(4));
  EXPECT_EQ(fetched, 4);
  EXPECT_TRUE(data.GetPriorRecord());
  EXPECT_EQ(fetched, 4);
  data.SetToEnd();
  EXPECT_EQ(data.RecordNo(), 11u);
  EXPECT_TRUE(data.Eof() && !data.Bof());
  EXPECT_FALSE(data.GetNextRecord());
  EXPECT_TRUE(data.GetPriorRecord());
  EXPECT_EQ((*data.GetRecord(data.CurrentItem()))[0].Text(), "10");
}

TEST(MemData, AppendsBehindTheRowsThatAreStillToCome) {
  int fetched = 0;
  TMemData data(Fields(), [&](TMemData& data) {
    data.AppendRecord(Record({std::to_string(++fetched)}));
    return fetched < 3;
  });
  data.GetNextRecord();
  // Only the first row is in so far. The append must fetch the other two first, which makes the
  // new row number 4 and not 2.
  EXPECT_EQ(data.RecordNoOf(data.AppendRecord(Record({"added"}))), 4u);
}

TEST(MemData, KeepsTheKeysOfRowsThatAreNotLoaded) {
  TFieldDescs fields = Fields();
  fields[0].IsKey = true;
  TMemData data(fields);
  const TValues keys = {"7", std::nullopt, std::nullopt}, all = {"7", "2024-01-31", "seven"};
  // Only the key is stored. Loading fills in the rest, releasing drops it again, and the item, its
  // update status and the count stay the same throughout.
  const TItem item = data.AppendKeys(Record(keys).Values());
  EXPECT_FALSE(data.IsLoaded(item));
  data.SetUpdateStatus(item, isDeleted);
  data.LoadRecord(item, Record(all));
  EXPECT_TRUE(data.IsLoaded(item));
  EXPECT_EQ(ValuesOf(*data.GetRecord(item)), all);
  data.ReleaseRecord(item);
  EXPECT_FALSE(data.IsLoaded(item));
  EXPECT_EQ(ValuesOf(*data.GetRecord(item)), keys);
  EXPECT_EQ(data.GetUpdateStatus(item), isDeleted);
  EXPECT_EQ(data.RecordCount(), 1u);
}

TEST(MemData, ReadsSortTexts) {
  const struct {
    const char* text;
    const char* columns;  // field, direction, kind of order
  } cases[] = {
      {"", ""},
      {"  ", ""},
      {"NAME DESC; ID", "2-a 0+a "},
      {"[Order Date] CIS, name bin asc;", "1+i 2+b "},
      {"'Order Date' DESC CS;\"ID\"", "1-a 0+a "},
      {"[No #1], [O'Neil /* a)] DESC, Year", "3+a 4-a 5+a "},
      {"Size", "Field Size not found"},
  };
  const char* const bad[] = {"NAME DESC ASC", "NAME CS BIN", "NAME FOO", "NAME 'ID'", "NAME; ; ID", "[NAME", "''"};
  TFieldDescs fields = Fields();
  // These get the indexes 3 to 5. Their names hold comment marks, a quote and a bracket, which
  // must count as plain text inside the delimiters; year is also found as Year.
  for (const char* name : {"No #1", "O'Neil /* a)", "year"}) fields.push_back(Field(name, dtAStr));
  const auto show = [&fields](std::string_view text) {
    std::string shown;
    try {
      for (const TSortColumn& column : ParseIndexFieldNames(text, fields)) {
        shown += std::to_string(column.Field) + (column.DescendingOrder ? '-' : '+');
        // The letter stands for the kind of order: i for CIS, b for BIN, a for CS and for no word
        // at all.
        shown += "aib"[static_cast<int>(column.SortType)];
        shown += ' ';
      }
    } catch (const kelvorn::Exception& error) {
      return error.Message();
    }
    return shown;
  };
  for (const auto& c : cases) EXPECT_EQ(show(c.text), c.columns);
  for (const char* text : bad) EXPECT_EQ(show(text), "Invalid IndexFieldNames format!") << text;
}

TEST(MemData, SortsTextsInThreeWays) {
  TMemData data(Fields());
  for (const char* name : {"b", "B", "a", "C", "c", "A"}) data.AppendRecord(Record({"1", std::nullopt, name}));
  const auto sorted = [&data](std::string_view text) {
    data.SetIndexFieldNames(text);
    std::string names;
    for (data.SetToBegin(); data.GetNextRecord();) names += (*data.GetRecord(data.CurrentItem()))[2].Text();
    return names;
  };
  EXPECT_EQ(sorted("NAME"), "AaBbCc");
  // Without regard to case, equal names keep the order they were appended in: a before A, but C
  // before c.
  EXPECT_EQ(sorted("NAME CIS"), "aAbBCc");
  EXPECT_EQ(sorted("NAME BIN DESC"), "cbaCBA");
  EXPECT_EQ(sorted(""), "bBaCcA");
}

TEST(MemData, SortsByMeaningAndBySeveralColumns) {
  TFieldDescs fields = {Field("TAG", dtAStr), Field("N", dtDecimal), Field("T", dtAStr)};
  fields[2].Fixed = true;
  TMemData data(fields);
  data.Options().TrimFixedChar = true;
  // The two long numbers have 21 digits and differ in the last, so as doubles they would be equal
  // and a would come before c.
  const std::string big(20, '9');  // beyond the digits of a double
  for (const TValues& row : std::vector<TValues>{{"a", big + '2', "x"},
                                                 {"b", "10", "eightchars É  "},
                                                 {"c", big + '1', "x"},
                                                 {"d", "10.0", "eightchars é"},
                                                 {"e", "-9", "x"},
                                                 {"f", "10", "eightchars ü"},
                                                 {"g", std::nullopt, "x"}})
    data.AppendRecord(Record(row));
  // Null comes first, then -9. The three tens are equal by value and go on to T: ü is the highest,
  // and É and é tie once the trailing blanks are trimmed, so b stays before d.
  data.SetIndexFieldNames("N, T CIS DESC");
  EXPECT_EQ(Shown(data), "gefbdca");
}

TEST(MemData, InsertsEditsAndDeletesAtThePosition) {
  TMemData data = Letters("bd");
  std::string events;
  data.Events().OnAppend = [&] { events += '+'; };
  data.Events().OnUpdate = [&] { events += '~'; };
  data.Events().OnDelete = [&] { events += '-'; };
  TRecordBuffer buffer = Buffer(data, {"z"});
  EXPECT_EQ(MessageOf([&] { data.PostRecord(buffer); }), "There is no current record");
  // With no current row the new one goes to the front; at row 3 the next insert goes before d.
  data.InsertRecord(buffer);
  data.SetRecordNo(3);
  data.InsertRecord(buffer = Buffer(data, {"c"}));
  EXPECT_EQ(Shown(data), "zb[c]d");
  data.SetIndexFieldNames("NAME");
  data.InsertRecord(buffer = Buffer(data, {"a"}));
  data.EditRecord(buffer);
  buffer.PutField(0, Text("x"));
  // Undoes the change in the buffer, which holds "a" again; no row was touched.
  data.CancelRecord(buffer);
  EXPECT_EQ(buffer.GetField(0), "a");
  buffer.PutField(0, Text("y"));
  // The y is still only in the buffer. PostRecord writes it, and the row then moves to its sorted
  // place, taking the position along.
  EXPECT_EQ(Shown(data), "[a]bcdz");
  data.PostRecord(buffer);
  EXPECT_EQ(Shown(data), "bcd[y]z");
  data.SetIndexFieldNames("");
  EXPECT_EQ(Shown(data), "zbcd[y]");
  // Deleting the last row leaves the position on the new last one. Deleting the first leaves it on
  // the row that follows, which PutRecord then overwrites.
  data.DeleteRecord();
  EXPECT_EQ(Shown(data), "zbc[d]");
  data.SetRecordNo(1);
  data.DeleteRecord();
  data.PutRecord(Buffer(data, {"p"}));
  EXPECT_EQ(Shown(data), "[p]cd");
  // Three inserts, one post and two deletes; CancelRecord and PutRecord raise no event.
  EXPECT_EQ(events, "+++~--");

  data.Events().OnDelete = [] { throw kelvorn::Exception("refused"); };
  EXPECT_EQ(MessageOf([&] { data.DeleteRecord(); }), "refused");
  // RemoveRecord goes past OnDelete, which would still throw here.
  for (int i = 0; i < 3; ++i) data.RemoveRecord();
  EXPECT_TRUE(data.Bof() && data.Eof());
  data.AppendBlankRecord();
  EXPECT_TRUE(data.GetField(data.CurrentItem(), 0).IsNull());
}

TEST(MemData, ShowsWhatAllFiltersKeep) {
  TMemData data = Letters("abcdef");
  const auto allBut = [](const char* name) {
    return [=](const TRecordBuffer& row) { return row.GetField(0) != name; };
  };
  // The position is on c, which the filters then hide. It keeps its place there, so going back
  // finds b.
  data.SetRecordNo(3);
  data.SetFilterFunc(allBut("a"));
  data.SetFilterMDFunc(allBut("c"));
  data.SetFilterRangeFunc(allBut("d"));
  data.SetFilterText("NAME < 'f'");
  EXPECT_EQ(Shown(data), "be");
  EXPECT_TRUE(data.GetPriorRecord());  // from the hidden row
  EXPECT_EQ(Shown(data), "[b]e");

  // Filters apply to changed rows too: x and y fail NAME < 'f' and are hidden, while B passes. The
  // current row is now the hidden y, so reading it moves on to e.
  data.AppendRecord(Record({"x"}));
  data.UpdateRecord(1, Record({"B"}));
  data.UpdateRecord(2, Record({"y"}));
  TRecordBuffer buffer = data.AllocRecBuf();
  EXPECT_TRUE(data.GetRecord(buffer));
  EXPECT_EQ(Shown(data), "B[e]");

  EXPECT_EQ(MessageOf([&] { data.SetFilterText("NAME <"); }), "Illegal filter expression");
  EXPECT_EQ(MessageOf([&] { data.SetFilterText("NAME * 2 = 1"); }), "Cannot convert type");
  // A filter text that cannot be used leaves the one before it in force.
  EXPECT_EQ(data.FilterText(), "NAME < 'f'");
  data.SetIndexFieldNames("NAME DESC");
  // A blank text removes only the text filter, so f, x and y show up while the functions still
  // hide c and d.
  data.SetFilterText(" ");
  EXPECT_EQ(Shown(data), "yxf[e]B");
}

TEST(MemData, SearchesWithoutChangingTheNumbers) {
  TMemData data = Letters("abab");
  data.StartSearch();
  data.SetFilterText("NAME = 'b'");
  // During a search the filter only steers the moves: they go to rows 2 and 4, while all four rows
  // stay visible and numbered.
  EXPECT_TRUE(data.GetNextRecord() && data.GetNextRecord());
  EXPECT_EQ(Shown(data), "aba[b]");
  EXPECT_FALSE(data.GetNextRecord() || data.GetNextRecord());
  EXPECT_TRUE(data.GetPriorRecord() && data.GetPriorRecord());
  // The text is emptied before the search ends, so no row is hidden afterwards.
  data.SetFilterText("");
  data.EndSearch();
  EXPECT_EQ(Shown(data), "a[b]ab");
}

TEST(MemData, CalculatesFieldsForReadingFilteringAndSorting) {
  for (const TFieldDescKind kind : {fdkCalculated, fdkInternalCalc}) {
    TFieldDescs fields = {Field("NAME", dtAStr), Field("SIZE", dtInt32)};
    fields[1].FieldDescKind = kind;
    TMemData data(fields);
    for (const char* name : {"ccc", "a", "dddd", "bb"}) data.AppendRecord(Record({name, std::nullopt}));
    // The size is the length of NAME: 3, 1, 4 and 2. The filter drops "a", and the order is dddd,
    // ccc, bb.
    data.SetOnGetCachedBuffer([](TRecordBuffer& row) { row.PutFieldAsVariant(1, row.GetField(0)->size()); });
    data.UpdateCachedBuffer();
    data.SetFilterText("SIZE > 1");
    data.SetIndexFieldNames("SIZE DESC");
    EXPECT_EQ(Shown(data), "ddddcccbb");
    // GetField reads what is stored. Only the internal kind keeps its calculated value in the row;
    // for the other kind the field stays null.
    EXPECT_EQ(data.GetField(1, 1).IsNull(), kind == fdkCalculated);
  }
}
