#include "Data/MemData.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Base/Errors.h"
#include "Support/MessageOf.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

using TValues = std::vector<std::optional<std::string>>;

TRecord Record(const TValues& values) {
  return TRecord(std::vector<TWireValue>(values.begin(), values.end()));
}

TValues ValuesOf(const TRecord& record) {
  TValues values;
  for (const TWireValue& value : record.Values())
    values.push_back(value.IsNull() ? std::nullopt : std::optional(std::string(value.Text())));
  return values;
}

TFieldDescs Fields() {
  TFieldDescs fields(3);
  fields[0].Name = "ID";
  fields[0].DataType = dtInt32;
  fields[1].Name = "Order Date";
  fields[1].DataType = dtODBCDate;
  fields[2].Name = "NAME";
  fields[2].DataType = dtAStr;
  return fields;
}

// The same rows in a plain list.
struct TModel {
  struct TRow {
    TItem Item;
    TValues Values;
  };
  std::vector<TRow> Rows;
  size_t Position = 0;
  bool IsSorted = false;  // by NAME, descending

  bool IsBefore(const TRow& a, const TRow& b) const {
    if (IsSorted && a.Values[2] != b.Values[2]) return a.Values[2] > b.Values[2];
    return a.Item < b.Item;
  }
  void Insert(TRow row) {
    const auto before = [this](const TRow& a, const TRow& b) { return IsBefore(a, b); };
    const auto at = std::upper_bound(Rows.begin(), Rows.end(), row, before);
    Position += static_cast<size_t>(at - Rows.begin()) < Position;
    Rows.insert(at, std::move(row));
  }
  void Erase(size_t index) {
    Position -= index < Position;
    Rows.erase(Rows.begin() + static_cast<ptrdiff_t>(index));
  }
  TItem Current() const { return Position > 0 && Position <= Rows.size() ? Rows[Position - 1].Item : 0; }
  void MoveTo(TItem item) {
    for (size_t i = 0; i < Rows.size(); ++i)
      if (Rows[i].Item == item) Position = i + 1;
  }
};

}  // namespace

TEST(MemData, DoesWhatAPlainListDoes) {
  std::mt19937 random(7);
  const auto upTo = [&random](size_t limit) { return static_cast<size_t>(random() % (limit + 1)); };
  const auto values = [&] {
    const TValues names = {std::nullopt, "", "a", "ab", "\0b"s, std::string(300, 'x')};
    return TValues{std::to_string(random()), std::nullopt, names[upTo(names.size() - 1)]};
  };

  TModel model;
  size_t toFetch = 500;
  TItem lastItem = 0;
  const auto append = [&](TMemData& data) {
    const TValues row = values();
    const TItem item = upTo(1) ? data.AppendRecord(Record(row)) : data.AppendRecord(Record(row).Values());
    EXPECT_EQ(item, ++lastItem);
    model.Insert({item, row});
  };
  TMemData data(Fields(), [&](TMemData& data) {
    for (size_t i = std::min(upTo(3), toFetch); i > 0; --i, --toFetch) append(data);
    return toFetch > 0;
  });

  for (int step = 0; step < 5000; ++step) {
    SCOPED_TRACE(step);
    const size_t index = upTo(1) && model.Current() ? model.Position - 1 : upTo(model.Rows.size());
    const TItem item = index < model.Rows.size() ? model.Rows[index].Item : 0;
    const size_t kind = upTo(6);
    if (step % 500 == 499) {
      data.SetIndexFieldNames(model.IsSorted ? "" : "NAME DESC BIN");
      const TItem current = model.Current();
      model.IsSorted = !model.IsSorted;
      std::sort(model.Rows.begin(), model.Rows.end(),
                [&](const auto& a, const auto& b) { return model.IsBefore(a, b); });
      model.MoveTo(current);
    } else if (kind == 0 && step > 300) {
      append(data);
    } else if (kind == 1 && item) {
      const TValues row = values();
      data.UpdateRecord(item, Record(row));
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
      const size_t to = kind == 4 ? model.Position + 1 : kind == 5 ? model.Position - (model.Position > 0) : index;
      const bool found = kind == 4 ? data.GetNextRecord() : kind == 5 ? data.GetPriorRecord() : data.SetRecordNo(to);
      model.Position = std::min(to, model.Rows.size() + 1);  // fetching may have made it longer
      EXPECT_EQ(found, model.Current() != 0);
    }

    ASSERT_EQ(data.RecordCount(), model.Rows.size());
    ASSERT_EQ(data.RecordNo(), model.Position);
    ASSERT_EQ(data.CurrentItem(), model.Current());
    if (step % 50 != 0) continue;
    for (size_t i = 0; i < model.Rows.size(); ++i) {
      ASSERT_EQ(data.ItemAt(i + 1), model.Rows[i].Item);
      ASSERT_EQ(data.RecordNoOf(model.Rows[i].Item), i + 1);
      ASSERT_EQ(ValuesOf(*data.GetRecord(model.Rows[i].Item)), model.Rows[i].Values);
    }
  }
  EXPECT_EQ(toFetch, 0u);
}

TEST(MemData, RefusesRowsOfMoreThanTwoGigabytes) {
  const TWireValue value("", size_t{1} << 30);
  EXPECT_THROW(TRecord(std::vector{value, value}), kelvorn::Exception);
}

TEST(MemData, FetchesNoMoreThanItNeeds) {
  int fetched = 0;
  TMemData data(Fields(), [&](TMemData& data) {
    if (fetched == 10) return false;
    data.AppendRecord(Record({std::to_string(++fetched)}));
    return true;
  });
  EXPECT_EQ(fetched, 0);
  EXPECT_TRUE(data.GetNextRecord());
  EXPECT_EQ(fetched, 1);
  EXPECT_TRUE(data.SetRecordNo(4));
  EXPECT_EQ(fetched, 4);
  EXPECT_TRUE(data.GetPriorRecord());
  EXPECT_EQ(fetched, 4);
  data.SetToEnd();
  EXPECT_EQ(data.RecordNo(), 11u);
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
  EXPECT_EQ(data.RecordNoOf(data.AppendRecord(Record({"added"}))), 4u);
}

TEST(MemData, KeepsTheKeysOfRowsThatAreNotLoaded) {
  TFieldDescs fields = Fields();
  fields[0].IsKey = true;
  TMemData data(fields);
  const TValues keys = {"7", std::nullopt, std::nullopt}, all = {"7", "2024-01-31", "seven"};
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
      {"Size", "Field Size not found"},
  };
  const char* const bad[] = {"NAME DESC ASC", "NAME CS BIN", "NAME FOO", "NAME 'ID'", "NAME; ; ID", "[NAME", "''"};
  const auto show = [](std::string_view text) {
    std::string shown;
    try {
      for (const TSortColumn& column : ParseIndexFieldNames(text, Fields())) {
        shown += std::to_string(column.Field) + (column.DescendingOrder ? '-' : '+');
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
  EXPECT_EQ(sorted("NAME CIS"), "aAbBCc");
  EXPECT_EQ(sorted("NAME BIN DESC"), "cbaCBA");
  EXPECT_EQ(sorted(""), "bBaCcA");
}
