// The settings of a connection by their codes. Those with a keyword are reached through the table of keywords.
#include "Handles/ODBC_Connection.h"

namespace odbc {

using namespace rynx;

namespace {

using S = TODBCSettings;

// These read as True or False, and take their default for a value that is neither.
template <auto Member>
constexpr TProperty<S> Switch(TPropertyCode code) {
  // The default is read from a newly made TODBCSettings, so an unreadable value resets the switch
  // and does not leave it as it was.
  return {code, [](S& settings, const Variant& value) { settings.*Member = value.ToBool().value_or(S().*Member); },
          [](S& settings) { return Variant(WriteValue(settings.*Member)); }};
}

// They come before the keywords.
constexpr TProperty<S> kProperties[] = {
    Switch<&S::AllowNullStringsInMetadata>(propAllowNullStringsInMetadata),
    {propEmptyStringsAsNullInMetadata,
     [](S& settings, const Variant& value) { settings.EmptyStringsAsNullInMetadata = value.ToBool() == true; }},
    Switch<&S::EmptyStringsAsNullInMetadata>(propEmptyStringsAsNullInMetadata),
    Switch<&S::ReturnForeignKeys>(propReturnForeignKeys),
    Switch<&S::RegionalNumberSettings>(propRegionalNumberSettings),
    Switch<&S::RegionalDateTimeSettings>(propRegionalDateTimeSettings),
    Switch<&S::MappingTimeStampAsVarChar>(propMappingTimeStampAsVarChar),
    Property<&S::ConnectionString>(propConnectionString),
    {propMinSmartFetchRows, kNoEffect, [](S&) { return Variant(std::to_string(S::kMinSmartFetchRows)); }},
    {propODBCBehavior, [](S& settings, const Variant& value) { SetBehavior(settings, FromVariant<int32_t>(value)); }},
};

// The first table that takes the code ends the search. That way propODBCBehavior goes through the
// check in SetBehavior, although a keyword has the same code.
bool TrySetOwn(S& settings, TPropertyCode code, const Variant& value) {
  return TrySetProperty(kProperties, settings, code, value) || TrySetProperty(ODBCKeywords(), settings, code, value);
}

}  // namespace

void TODBCConnection::SetProp(TPropertyCode code, const Variant& value) {
  // Has to come before the tables: read-only is a keyword as well, and TrySetOwn would store it
  // without telling the engine. A value that is no boolean turns it off.
  if (code == propReadOnlyConnection) return SetReadOnly(value.ToBool().value_or(false));
  // SetTimeout also notes that the application chose the value, which EndTransactionTimeout relies
  // on.
  if (code == propConnectionTimeout) return SetTimeout(FromVariant<uint32_t>(value));
  // A value that makes the first call throw leaves attributes_ untouched.
  if (TrySetOwn(settings_, code, value)) return void(TrySetOwn(attributes_, code, value));
  // Set in the engine before it is recorded, so that a value refused by an exception appears in
  // neither copy.
  Engine.SetProp(code, value);
  TrySetSetting(settings_, code, value);
  TrySetSetting(attributes_, code, value);
}

// Looks in the same order as TrySetOwn, and in settings_ alone: the answer is what the session
// uses, whatever attributes_ holds.
Variant TODBCConnection::GetProp(TPropertyCode code) {
  if (auto value = TryGetProperty(kProperties, settings_, code)) return *value;
  if (auto value = TryGetProperty(ODBCKeywords(), settings_, code)) return *value;
  return Engine.GetProp(code);
}

}  // namespace odbc
