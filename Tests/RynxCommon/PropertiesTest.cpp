#include <gtest/gtest.h>

#include "SQL/Properties.h"
#include "Support/MessageOf.h"

using namespace rynx;

namespace {

enum class TShade : uint8_t { Light, Dark };
constexpr TShade LastOf(TShade) {
  return TShade::Dark;
}

struct TLamp {
  struct TPlug {
    int32_t Port = 1;
  } Plug;
  bool IsOn = false;
  TShade Shade = TShade::Light;
  std::string Label = "old";

  void Rename(const std::string& name) { Label = "<" + name + ">"; }
  int64_t Length() const { return static_cast<int64_t>(Label.size()); }
};

constexpr TProperty<TLamp> kProperties[] = {
    Property<&TLamp::Plug, &TLamp::TPlug::Port>(propPort),
    Property<&TLamp::IsOn>(propCompress),
    Property<&TLamp::Shade>(propProtocol),
    Property<&TLamp::Label>(propServer),
    SetOnly(Property<&TLamp::IsOn>(propAutoCommit)),
    Accessors<&TLamp::Rename>(propDatabase),
    Accessors<nullptr, &TLamp::Length>(propRowsAffected),
    {propStoredProc, kNoEffect},
};

TEST(Properties, ValuesAreConvertedOrRefusedWithoutEffect) {
  const struct {
    TPropertyCode Code;
    Variant Given;
    bool IsTaken;
    const char* After;
  } kCases[] = {
      {propPort, "3307", true, "3307"},
      {propPort, "many", false, "1"},
      {propPort, int64_t{1} << 31, false, "1"},
      {propPort, TNull(), false, "1"},
      {propCompress, 2, true, "True"},
      {propCompress, "perhaps", false, "False"},
      {propProtocol, 1, true, "1"},
      {propProtocol, 2, false, "0"},
      {propProtocol, -1, false, "0"},
      {propServer, 12, true, "12"},
      {propServer, TNull(), false, "old"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    TLamp lamp;
    if (c.IsTaken)
      SetProperty(kProperties, lamp, c.Code, c.Given);
    else
      EXPECT_THROW(SetProperty(kProperties, lamp, c.Code, c.Given), kelvorn::EConvertError);
    EXPECT_EQ(GetProperty(kProperties, lamp, c.Code).ToText(), c.After);
  }
}

TEST(Properties, EachHasItsDirections) {
  TLamp lamp;
  SetProperty(kProperties, lamp, propDatabase, "new");
  SetProperty(kProperties, lamp, propStoredProc, TNull());
  EXPECT_EQ(GetProperty(kProperties, lamp, propRowsAffected).ToInt64(), 5);
  EXPECT_THROW(SetProperty(kProperties, lamp, propRowsAffected, 1), EAssertionFailed);
  EXPECT_THROW(GetProperty(kProperties, lamp, propAutoCommit), EAssertionFailed);
  EXPECT_TRUE(MessageOf([&] { GetProperty(kProperties, lamp, propTimeKind); }).starts_with("98 (ZnAccess, line "));
}

}  // namespace
