/*
 * Checks how a TRecordBuffer holds a row of a TMemData: what a value becomes when it is put into a
 * field, how two buffers compare, how a large object is edited, and how fields inside an object
 * are reached. TMemData supplies the field descriptions and options, and allocates the buffers. A
 * buffer becomes a new row through AppendRecord; EditRecord ties it to the current row until
 * PostRecord or CancelRecord.
 */
#include <map>

#include "Data/ObjectType.h"
#include "StoredRows.h"

using namespace rynx;
using namespace std::string_literals;

TEST(RecordBuffer, WritesAndReadsAsFieldAndOptionsSay) {
  TFieldDesc fixed = Field("", dtWStr, 5);
  fixed.Fixed = true;
  // Length counts characters for text but bytes for dtBytes: with length 2, "ééé" keeps "éé",
  // while "éé", four bytes in UTF-8, keeps one é. Line ends are converted before the cut: "ab\n"
  // grows to "ab\r\n" and loses its last character at length 3. Trimming takes blanks and zeros at
  // the end, not in front, and each trim option leaves the other kind of field alone.
  const struct {
    TFieldDesc field;
    TDataOptions options;
    std::optional<std::string> put, read;
  } cases[] = {
      {Field("", dtAStr, 2), {}, "ééé", "éé"},
      {Field("", dtBytes, 2), {}, "éé", "é"},
      {Field("", dtFloat, 0, 2), {}, "1.235", "1.24"},
      {Field("", dtInt32), {}, std::nullopt, std::nullopt},
      {Field("", dtAStr), {}, "", ""},
      {Field("", dtAStr), {.SetEmptyStrToNull = true}, "", std::nullopt},
      {Field("", dtAStr), {.RequireEmptyStrToNull = true}, "", std::nullopt},
      {Field("", dtBytes), {.SetEmptyStrToNull = true}, "", ""},
      {fixed, {.TrimFixedChar = true}, " a \0"s, " a"},
      {fixed, {.TrimVarChar = true}, "a ", "a "},
      {Field("", dtAStr), {.TrimVarChar = true}, "  ", ""},
      {Field("", dtMemo), {.TrimVarChar = true}, "a ", "a "},
      {Field("", dtAStr, 10), {.NeedConvertEOL = true}, "a\nb\r\n", "a\r\nb\r\n"},
      {Field("", dtAStr, 3), {.NeedConvertEOL = true}, "ab\n", "ab\r"},
  };
  for (const auto& c : cases) {
    TMemData data({c.field});
    data.Options() = c.options;
    TRecordBuffer buffer = data.AllocRecBuf();
    EXPECT_FALSE(buffer.GetChanged(0));
    buffer.PutField(0, c.put);
    // Putting a value marks the field as changed, even when that value is null.
    EXPECT_TRUE(buffer.GetChanged(0));
    EXPECT_EQ(buffer.GetField(0), c.read) << &c - cases;
  }
}

TEST(RecordBuffer, ComparesWithoutWhatIsTrimmed) {
  TMemData data({Field("", dtAStr), Field("", dtInt32)});
  const TRecordBuffer a = Buffer(data, {"x ", std::nullopt}), b = Buffer(data, {"x", "5"});
  EXPECT_TRUE(a.CompareFields(b, 0, {}) > 0);
  // The buffers were filled before this option is set, yet "x " and "x" now compare as equal. So
  // trimming is applied when fields are compared, not only when they are stored. A null sorts
  // before a value, as field 1 shows.
  data.Options().TrimVarChar = true;
  EXPECT_TRUE(a.CompareFields(b, 0, {}) == 0);
  EXPECT_TRUE(a.CompareFields(b, 1, {}) < 0);
  EXPECT_TRUE(b.CompareFieldValue(Text("10"), dtAStr, 1, {}) > 0);
}

TEST(RecordBuffer, EditsLargeObjectsInPlace) {
  TMemData data({Field("TEXT", dtWideMemo), Field("SIZE", dtInt32)});
  data.SetToItem(data.AppendRecord(Record({"é1", "2"})));
  TRecordBuffer buffer = data.AllocRecBuf();
  data.EditRecord(buffer);
  EXPECT_EQ(MessageOf([&] { buffer.GetBlob(1); }), "Field is not BLOB");
  const auto blob = buffer.GetBlob(0);
  EXPECT_EQ(blob->AsWideString(), u"é1");
  EXPECT_FALSE(buffer.GetChanged(0));

  // é takes two bytes, so a write at offset 2 replaces the 1 and goes on past the old end: "é1"
  // becomes "é23".
  buffer.WriteBlob(0, 2, kelvorn::AsBytes("23"), false);
  EXPECT_TRUE(buffer.GetChanged(0));
  // With true, the value from before the edit is returned. The visible row keeps it as well, until
  // PostRecord.
  EXPECT_EQ(buffer.GetFieldAsVariant(0, true).ToText(), "é1");
  EXPECT_EQ(Shown(data), "[é1]");
  data.PostRecord(buffer);
  EXPECT_EQ(Shown(data), "[é23]");

  buffer.TruncateBlob(0, 0, true);
  EXPECT_TRUE(buffer.GetNull(0));
  // Two bytes are one UTF-16 unit of the wide memo, so the text is a single zero character.
  buffer.SetBlobSize(0, 2, true);
  EXPECT_EQ(buffer.GetField(0), "\0"s);
  // The size of the posted "é23" in UTF-8, not of the edited value: two bytes for é and one for
  // each digit.
  EXPECT_EQ(buffer.GetBlobSize(0, true, false), 4u);
  data.CancelRecord(buffer);
  EXPECT_EQ(blob->AsString(), "é23");

  const auto other = std::make_shared<TBlob>();
  // The buffer shares this blob and does not copy it: text set afterwards through the other
  // pointer is what ReadBlob finds.
  buffer.SetBlob(0, other);
  EXPECT_TRUE(buffer.GetNull(0));
  other->SetAsString("late");
  EXPECT_EQ(kelvorn::AsText(buffer.ReadBlob(0, 1, 2, false, false)), "at");
}

TEST(RecordBuffer, ReachesTheAttributesOfObjects) {
  // Keeps attributes as text under their full path, and counts as null while it has none.
  struct TMapObject : TDBObject {
    std::map<std::string, std::string, std::less<>> Values;
    bool IsNull() const override { return Values.empty(); }
    std::optional<std::string> GetAttributeValue(std::string_view path) const override {
      const auto found = Values.find(path);
      return found == Values.end() ? std::nullopt : std::optional(found->second);
    }
    void SetAttributeValue(std::string_view path, const TWireValue& value) override {
      Values[std::string(path)] = value.Text();
    }
  };
  TFieldDescs fields = {Field("NAME", dtAStr), Field("ORDER", dtObject), Field("ITEMS", dtArray),
                        Field(GetArrayFieldName(2), dtObject), Field("SIZE", dtInt32)};
  // Makes a chain: ORDER holds ITEMS, ITEMS holds its element 2, and that holds SIZE. The path
  // handed to the object starts below ORDER, hence "ITEMS[2].SIZE".
  for (size_t field = 2; field < fields.size(); ++field) fields[field].ParentField = field - 1;
  TMemData data(fields);
  const auto object = std::make_shared<TMapObject>();
  for (const auto& [name, size] : {std::pair("a", 10), {"b", 9}, {"c", 0}}) {
    TRecordBuffer buffer = Buffer(data, {name});
    // Row b gets the object that the test keeps, so the stored attribute can be read from outside.
    // Row c gets none.
    if (size) buffer.SetObject(1, size == 9 ? object : std::make_shared<TMapObject>());
    buffer.PutFieldAsVariant(4, size);
    data.AppendRecord(buffer);
  }
  EXPECT_EQ(object->GetAttributeValue("ITEMS[2].SIZE"), "9");
  data.SetIndexFieldNames("SIZE");
  // The object keeps SIZE as text, but the order is that of numbers: 9 comes before 10.
  EXPECT_EQ(Shown(data), "[c]ba");
  data.SetFilterText("SIZE > 9");
  EXPECT_EQ(Shown(data), "a");
  EXPECT_EQ(MessageOf([&] { data.SetIndexFieldNames("ORDER"); }), "Cannot convert type");
}
