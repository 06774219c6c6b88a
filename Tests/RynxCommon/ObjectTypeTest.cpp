#include "Data/ObjectType.h"

#include <gtest/gtest.h>

#include "Support/MessageOf.h"

using namespace rynx;

TEST(ObjectType, FollowsPaths) {
  const auto type = [](TDataType kind, std::vector<TAttribute> attributes) {
    return std::make_shared<TObjectType>(TObjectType{"", kind, std::move(attributes)});
  };
  const auto address = type(dtObject, {{"CITY", dtAStr}});
  const auto list = type(dtArray, {{.Name = "ELEMENT", .DataType = dtObject, .ObjectType = address}});
  const auto person = type(dtObject, {{"NÄME", dtAStr},
                                      {.Name = "ADDR", .DataType = dtObject, .ObjectType = address},
                                      {.Name = "ITEMS", .DataType = dtArray, .ObjectType = list}});
  const std::pair<const char*, const char*> paths[] = {
      {"näme", "NÄME"}, {" addr. city", "ADDR.CITY"}, {"items[2]", "ITEMS[2]"}, {"items[2].city", "ITEMS[2].CITY"}};
  for (const auto& [path, text] : paths) EXPECT_EQ(person->GetAttributeChain(path).AsString(), text);
  EXPECT_EQ(&list->GetAttribute("[0].City"), &address->Attributes[0]);

  for (const char* path : {"", "addr .city", "addr.", "näme.city", "näme[1]", "items[x]", "items[2"})
    EXPECT_FALSE(person->FindAttribute(path)) << path;
  EXPECT_EQ(MessageOf([&] { person->GetAttribute("addr.zip"); }), "Attribute addr.zip not found");
}
