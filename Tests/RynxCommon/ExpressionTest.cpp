// Filters and constraints.
#include "StoredRows.h"
#include "Support/Repeated.h"

using namespace rynx;

namespace {

// Gives the tests one row whose fields cover the awkward cases: a NULL next to an empty text,
// names that need brackets, zero dates, times beyond a day or below zero, and decimals too fine
// for a double.
class Expression : public testing::Test {
 protected:
  // The value for the one row as text, or the error.
  std::string Value(const std::string& text) {
    // One of the two strings stays empty: an error leaves value unset, and success leaves no
    // message. The tests can therefore expect either in the same way.
    std::string value;
    const std::string error = MessageOf([&] {
      TFilter filter(text);
      filter.CreateExpression(data.Fields());
      value = Eval(*filter.Expression(), row).ToText().value_or("no digits");
    });
    return error + value;
  }

  // Must stay declared before row, which is built from it during construction.
  TMemData data{{Field("Qty", dtInt32), Field("Nothing", dtInt32), Field("Price", dtDecimal, 9, 2),
                 Field("Name", dtWStr), Field("Blank", dtAStr), Field("a.b", dtBool), Field("O'Neil's #1", dtAStr),
                 Field("Moment", dtSQLTimeStamp), Field("Born", dtODBCDate), Field("Zero", dtODBCDate),
                 Field("Never", dtSQLTimeStamp), Field("Long", dtODBCTime), Field("Owed", dtODBCTime),
                 Field("Money", dtDecimal, 18, 2), Field("Pi", dtFloat)}};
  // One value for each field, in the order of the declaration above; std::nullopt makes Nothing
  // NULL, while Blank is merely empty.
  const TRecordBuffer row =
      Buffer(data, {"7", std::nullopt, "0.10", "Été_5%", "", "2", " a'b ", "2024-02-29 07:05:09.0004", "2024-02-29",
                    "0000-00-00", "0000-00-00 00:00:00.000000", "100:00:00", "-02:00:00", "1234567890123456.78",
                    "3.141592653589793"});
};

}  // namespace

TEST_F(Expression, HoldsOrNot) {
  // AND binds tighter than OR, so the first row holds, while its twin with parentheses fails
  // below. Decimals stay exact: three times 0.10 is 0.3, and the .78 and .79 of Money would be the
  // same double. With = a trailing % matches the start of a text, and LIKE also knows _ and *,
  // with a backslash as escape. Each backslash is doubled for C++, so \\_ reaches the filter as
  // \_. Division by zero gives infinity, and 0 / 0 differs from itself.
  const char* const holding[] = {
      "Qty = 7 OR Qty = 1 AND Qty = 2",
      "qty >= 7 and qty <= 7.0 and qty < '10' and not (qty <> 7)",
      "Qty BETWEEN 7 AND 8 AND Qty NOT BETWEEN -1 AND 6",
      "Qty + 1 + 1 BETWEEN 9 AND 9",
      "Qty IN (1, -2, 'a''b', 3.5, +7) AND Qty NOT IN (-7)",
      "Nothing IS NULL AND Nothing <> 5 AND Blank IS NOT NULL AND Nothing + 1 IS NULL",
      "Price + Price + Price = 0.3",
      "a.b AND a.b = TRUE AND a.b = 5",
      "[O'Neil's #1] = ' a''b '",
      "Name = 'Ét%' AND Name LIKE '_t*' AND Name LIKE '%\\_5\\%' AND Name NOT LIKE 'ét%' AND NOT Name LIKE 'x'",
      "'a\\b' LIKE 'a\\b' AND 'a\\b' LIKE 'a\\\\_' AND Qty LIKE '7%'",
      "Moment = '2024-02-29 07:05:09' AND Moment > Born AND '2024-2-29' = Born AND Born IN ('2024-2-29')",
      "Born + 1 = '2024-03-01' AND Born < GETDATE AND Zero < Born",
      "DATE(Moment) = Born AND TIME(Moment) = '7:05:09' AND YEAR(Zero) IS NULL",
      "Zero + 1 IS NULL AND Zero + Zero IS NULL AND Born - Never IS NULL",
      "Never = '0000-00-00' AND Never = '0000-00-00 00:00:00' AND Never IN ('0000-00-00')",
      "Long > '30:00:00' AND Long = '100:00' AND Long BETWEEN '99:00:00' AND '100:00:00' AND Owed < '-01:00:00'",
      "Price + 0.2 = 0.3 AND Money = 1234567890123456.78 AND Money <> 1234567890123456.79",
      "Price = '0.10' AND Price IN ('.100') AND '0.10' = Price AND Qty = '7%' AND Born = '2024%'",
      "Pi = 3.14159265358979323846 AND Pi < 3.15",
      "Qty / 0 > 99999999999999999999 AND -Qty / 0 < 0 AND 0 / 0 <> 0 / 0",
  };
  // A comparison with NULL is simply false, both for > and for <=, though <> holds above; there is
  // no third state for NOT to keep. The last row depends on AND stopping at FALSE, since
  // arithmetic on Name would raise an error.
  const char* const failing[] = {
      "(Qty = 7 OR Qty = 1) AND Qty = 2",
      "Qty = 1 OR Qty = 2",
      "NOT (Qty = 7)",
      "Qty IN (1, 2)",
      "Qty NOT IN (7)",
      "Qty BETWEEN 8 AND 9",
      "Qty NOT BETWEEN 7 AND 8",
      "Long < '30:00:00'",
      "Owed > '-01:00:00'",
      "Price <> '0.10'",
      "Price NOT IN ('0.10')",
      "Qty <> '7%'",
      "Nothing > 5",
      "Nothing <= 5",
      "Nothing + 1 < 5",
      "Nothing",
      "Blank IS NULL",
      "Nothing LIKE '%'",
      "Name LIKE 'Ét'",
      "Name LIKE '\\_%'",
      "Born <> '2024-2-29'",
      "FALSE AND Name * 2 = 1",
  };
  for (const char* text : holding) EXPECT_EQ(Value(text), "True") << text;
  for (const char* text : failing) EXPECT_EQ(Value(text), "False") << text;
}

TEST_F(Expression, HasAValue) {
  // Operators of equal rank group from the left: 10 - 2 is 8, and 3 * -7 taken away gives 29. Sums
  // may outgrow 64 bits, and subtracting dates gives days. A bracket that is never closed takes
  // the rest of the text as a field name.
  const std::pair<const char*, const char*> cases[] = {
      {"10 - 2 - 3 * -(+Qty)", "29"},
      {"Qty / 2 * 3", "10.5"},
      {"9223372036854775807 + 2", "9223372036854775809"},
      {"Price * Qty - 1", "-0.3"},
      {"UPPER(Name) + LOWER('É')", "ÉTÉ_5%é"},
      {"TRIMLEFT(' a ') + TRIM(' b ') + TRIMRIGHT(' c ')", "a b c"},
      {"YEAR(Born) + MONTH(Born) + DAY('2000-01-05')", "2031"},
      {"HOUR(Moment) * 10000 + MINUTE(Moment) * 100 + SECOND(Moment)", "70509"},
      {"Born - DATE('2024-02-01')", "28"},
      {"Name - 1", "Cannot convert type"},
      {"a.c = 1", "Field a.c not found"},
      {"[Qty = 1", "Field Qty = 1 not found"},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(Value(text), value) << text;
}

TEST_F(Expression, FollowsTheOptions) {
  data.Options().FilterCaseInsensitive = true;
  EXPECT_EQ(Value("Name LIKE 'ét%' AND Name IN ('x', 'été*')"), "True");
  EXPECT_EQ(Value("LOWER(Name) LIKE 'ét%'"), "False");
  // Now % is an ordinary character for = and <>, so only the full text is equal, still ignoring
  // case. LIKE keeps its wildcards.
  data.Options().FilterNoPartialCompare = true;
  EXPECT_EQ(Value("Name <> 'ét%' AND Name = 'été_5%' AND Name LIKE 'ét%'"), "True");
}

TEST_F(Expression, IsRefusedWhenMalformed) {
  // IN lists and BETWEEN bounds take constants but no fields, and the text functions do not nest.
  for (const char* text : {"Qty = 1 = 2", "(Qty", "Qty IS 1", "Qty NOT 1", "Qty IN ()", "Qty IN (1", "Qty IN (Qty)",
                           "Qty BETWEEN 1 AND Qty", "Qty NOT BETWEEN Qty AND 1", "UPPER(1)", "UPPER(TRIM(Name))",
                           "- -1", "a. = 1", "Qty,"})
    EXPECT_EQ(Value(text), "Illegal filter expression") << text;
}

TEST_F(Expression, ExhaustsNeitherStackNorPatience) {
  // Moderate nesting must work, but 100,000 levels have to be refused before the recursion uses up
  // the stack.
  EXPECT_EQ(Value(Repeated("(", 99) + "1" + Repeated(")", 99)), "1");
  for (const char* opener : {"(", "NOT ", "+"})
    EXPECT_EQ(Value(Repeated(opener, 100'000) + "1"), "Illegal filter expression");
  // A long flat chain is no nesting and must pass: 30,000 additions to the first 1 give 30001.
  EXPECT_EQ(Value(Repeated("1+", 30'000) + "1"), "30001");
  // Each BETWEEN encloses the previous one as its operand. Evaluating that operand once for each
  // bound would double the work per level, to 2^90 steps.
  EXPECT_EQ(Value(Repeated("(", 90) + "1" + Repeated(" BETWEEN -1 AND 1)", 90)), "True");
  // There is no b to find, so a matcher that retried each wildcard at each position would not
  // finish in reasonable time.
  EXPECT_EQ(Value("'" + Repeated("a", 2000) + "' LIKE '" + Repeated("%a", 50) + "b'"), "False");
}

TEST(Constraint, GuardsAField) {
  TFieldDescs fields = {Field("PRICE", dtInt32), Field("QTY", dtInt32)};
  // VALUE is no field here, so it becomes the alias for the guarded field, whose index is the last
  // argument. The field and the list below share the same constraint object, so preparing it once
  // serves both.
  const auto positive = fields[0].CustomConstraint =
      std::make_shared<TFieldConstraint>("VALUE > 0 AND price < 9", "price", 0);
  const auto less = fields[1].CustomConstraint = std::make_shared<TFieldConstraint>("x < PRICE", "quantity", 1);
  TMemData data(fields);
  data.FieldConstraints() = {positive, less};
  for (const auto& constraint : data.FieldConstraints()) constraint->CreateExpression(fields);
  EXPECT_EQ(positive->Alias(), "VALUE");

  TRecordBuffer row = data.AllocRecBuf();
  row.PutField(0, Text("5"));
  // Zero and nine sit just outside the allowed range, and NULL fails because NULL > 0 does not
  // hold. The refused values must leave the 5 in place.
  for (const TWireValue value : {Text("0"), Text("9"), TWireValue{}})
    EXPECT_EQ(MessageOf([&] { row.PutField(0, value); }), "price");
  EXPECT_EQ(row.GetField(0), "5");
  row.PutField(1, Text("6"));  // it reads another field, so it waits for the whole row
  EXPECT_EQ(MessageOf([&] { CheckConstraints(row, data.FieldConstraints()); }), "quantity");

  // Only one unknown name can stand for the value: x is taken as the alias, so y has to be a
  // field.
  EXPECT_EQ(MessageOf([&] { TFieldConstraint("x < y", "", 0).CreateExpression(fields); }), "Field y not found");
  EXPECT_EQ(MessageOf([&] { TConstraint("QTY <", "").CreateExpression(fields); }), "Illegal constraint expression");
}

TEST(Constraint, WaitsForCalculatedFields) {
  TFieldDescs fields = {Field("A", dtInt32), Field("B", dtInt32)};
  fields[1].FieldDescKind = fdkCalculated;
  const TRecordBuffer row = TMemData(fields).AllocRecBuf();
  // No values were put into the row, so A + 1 does not hold and raises the message. B is
  // calculated, so a constraint that reads it is passed over at this point.
  for (const auto& [text, error] : {std::pair("A + 1", "broken"), {"B + 1", ""}}) {
    TConstraint constraint(text, "broken");
    constraint.CreateExpression(fields);
    EXPECT_EQ(MessageOf([&] { constraint.CheckConstraint(row); }), error);
  }
}
