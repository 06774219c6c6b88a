/*
 * Checks how field descriptions get distinct names, how they are looked up, and when their types
 * count as equal. Names are compared without regard to case, also beyond ASCII. Lookup prefers a
 * field's own name to its actual name, and a top-level field to an attribute of an object.
 */
#include "Data/FieldDesc.h"

#include <gtest/gtest.h>

#include "Base/Errors.h"

using namespace rynx;

namespace {

using TNames = std::vector<std::string>;

TNames MadeUnique(const TNames& names, const TNames& actualNames = {}) {
  TFieldDescs fields(names.size());
  // The pointers stay valid because fields has its full size from the start and does not grow.
  std::vector<TFieldDesc*> pointers;
  for (size_t i = 0; i < names.size(); ++i) {
    fields[i].Name = names[i];
    if (i < actualNames.size()) fields[i].ActualName = actualNames[i];
    pointers.push_back(&fields[i]);
  }
  MakeNamesUnique(pointers);
  TNames unique;
  for (const TFieldDesc& field : fields) unique.push_back(field.Name);
  return unique;
}

}  // namespace

TEST(FieldDesc, MakesNamesUnique) {
  // The first holder keeps its name and later ones get the next free number. A number is skipped
  // if any field has that name already, even a later one or only as its actual name: a_1 belongs
  // to x in the last row, so the second a becomes a_2.
  EXPECT_EQ(MadeUnique({"ID", "id", "ID"}), (TNames{"ID", "id_1", "ID_2"}));
  EXPECT_EQ(MadeUnique({"ID", "id", "ID", "id_1"}), (TNames{"ID", "id_2", "ID_3", "id_1"}));
  EXPECT_EQ(MadeUnique({"É", "é"}), (TNames{"É", "é_1"}));
  EXPECT_EQ(MadeUnique({"", ""}), (TNames{"_0", "_1"}));
  EXPECT_EQ(MadeUnique({"", "a", "a", "b", "B"}), (TNames{"_0", "a", "a_1", "b", "B_1"}));
  EXPECT_EQ(MadeUnique({"a", "a", "x"}, {"a", "a", "a_1"}), (TNames{"a", "a_2", "x"}));
}

TEST(FieldDesc, IsFoundByItsNameFirst) {
  TFieldDescs fields(3);
  fields[0].Name = "number";
  fields[0].ActualName = "ID";
  fields[1].Name = "id";
  fields[2].Name = fields[2].ActualName = "name";
  // Field 0 has ID as its actual name, but field 1 matches by name and wins. Once that is erased,
  // the actual name is enough.
  EXPECT_EQ(FieldByName(fields, "ID"), 1u);
  EXPECT_EQ(FieldByName(fields, "Name"), 2u);
  fields.erase(fields.begin() + 1);
  EXPECT_EQ(FieldByName(fields, "Id"), 0u);
  try {
    FieldByName(fields, "Size");
    FAIL();
  } catch (const kelvorn::Exception& error) {
    EXPECT_EQ(error.Message(), "Field Size not found");
  }
}

TEST(FieldDesc, IsFoundBeforeTheAttributesOfObjects) {
  TFieldDescs fields(3);
  fields[0].Name = fields[2].Name = "É";
  // Makes the first É an attribute of field 1, so the later one without a parent is found. After
  // pop_back only the attribute is left and is found after all.
  fields[0].ParentField = 1;
  fields[1].ActualFieldNo = 7;
  EXPECT_EQ(FindField(fields, "é"), 2u);
  fields.pop_back();
  EXPECT_EQ(FindField(fields, "é"), 0u);
  EXPECT_EQ(FieldByActualFieldNo(fields, 7), 1u);
}

TEST(FieldDesc, KnowsEqualTypes) {
  const auto field = [](TDataType type, uint32_t length) { return TFieldDesc{"", "", type, length}; };
  // Length matters for dtBytes but not for text, and a memo does not even equal its like.
  // HasFields needs just one field of one of the types.
  EXPECT_TRUE(IsEqualDataType(field(dtAStr, 1), field(dtAStr, 2)));
  EXPECT_FALSE(IsEqualDataType(field(dtBytes, 1), field(dtBytes, 2)));
  EXPECT_FALSE(IsEqualDataType(field(dtMemo, 1), field(dtMemo, 1)));
  EXPECT_TRUE(HasFields({field(dtAStr, 1), field(dtMemo, 0)}, {dtBlob, dtMemo}));
  EXPECT_FALSE(HasFields({field(dtAStr, 1)}, {dtBlob, dtMemo}));
}
