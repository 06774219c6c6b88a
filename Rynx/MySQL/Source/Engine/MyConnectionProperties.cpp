// The settings of TMySQLConnection by their codes. Those with a keyword are reached through the table of keywords.
#include "Data/Rows/SortColumns.h"
#include "Engine/MyBackEnds.h"
#include "Engine/MyConnection.h"

namespace rynx {

constexpr TSortType LastOf(TSortType) {
  return stBinary;
}
constexpr TTimeKind LastOf(TTimeKind) {
  return TTimeKind::tkUTC;
}
constexpr TZnSocksVersion LastOf(TZnSocksVersion) {
  return svSocks5;
}

namespace {

using C = TMySQLConnection;
using S = TMySQLSettings;

// Those that are more than a stored value. They come first.
constexpr TProperty<C> kOfConnection[] = {
    Accessors<&C::SetTimeout>(propConnectionTimeout),
    Accessors<&C::SetDatabase, &C::Database>(propDatabase),
    Accessors<&C::SetIsolationLevel, &C::IsolationLevel>(propIsolationLevel),
    Accessors<&C::SetUseUnicode, &C::UseUnicode>(propUseUnicode),
    Accessors<&C::SetCharset>(propCharset),
    Accessors<&C::SetCheckBackslashes>(propCheckBackslashes),
    Accessors<nullptr, &C::NeedBackslashes>(propNeedBackslashes),
    Accessors<nullptr, &C::LastInsertId>(propLastInsertId),
    Accessors<nullptr, &C::AutoCommit>(propAutoCommit),
    {propAutoCommit, [](C& connection, const Variant& on) { connection.SetAutoCommit(FromVariant<bool>(on)); }},
    {propMaxStringSize, nullptr, [](C&) { return Variant(0); }},  // no limit
};

constexpr TProperty<S> kWithoutKeyword[] = {
    Property<&S::Proxy, &TProxyOptions::SocksVersion>(propProxySocksVersion),
    Property<&S::Proxy, &TProxyOptions::ResolveDNS>(propProxyResolveDNS),
    Property<&S::SSL, &TSSLOptions::Cipher>(propSSLCipher),
    Property<&S::CheckBackslashes>(propCheckBackslashes),
    Property<&S::Embedded>(propEmbedded),
    Property<&S::Direct>(propDirect),
    {propEmbParams,
     [](S& settings, const Variant& lines) { SetEmbParams(settings, FromVariant<std::string>(lines)); }},
    Property<&S::UuidWithBraces>(propUuidWithBraces),
    Property<&S::TimeKind>(propTimeKind),
    SetOnly(Property<&S::OptimizedBigInt>(propOptimizedBigInt)),
    SetOnly(Property<&S::CheckPrecision>(propCheckPrecision)),
    SetOnly(Property<&S::NullForZeroDelphiDate>(propNullForZeroDelphiDate)),
    SetOnly(Property<&S::EnableBCD>(propEnableBCD)),
    SetOnly(Property<&S::EnableFMTBCD>(propEnableFMTBCD)),
    SetOnly(Property<&S::ConvertEOL>(propConvertEOL)),
    SetOnly(Property<&S::DisconnectedMode>(propDisconnectedMode)),
    SetOnly(Property<&S::DefaultSortType>(propDefaultSortType)),
};

}  // namespace

bool TrySetSetting(TMySQLSettings& settings, TPropertyCode code, const Variant& value) {
  return TrySetProperty(MySQLKeywords(), settings, code, value) ||
         TrySetProperty(kWithoutKeyword, settings, code, value);
}

void TMySQLConnection::SetProp(TPropertyCode code, const Variant& value) {
  if (!TrySetProperty(kOfConnection, *this, code, value) && !TrySetSetting(settings_, code, value))
    throw EAssertionFailed(code);
}

Variant TMySQLConnection::GetProp(TPropertyCode code) {
  if (auto value = TryGetProperty(kOfConnection, *this, code)) return *value;
  if (auto value = TryGetProperty(MySQLKeywords(), settings_, code)) return *value;
  return GetProperty(kWithoutKeyword, settings_, code);
}

}  // namespace rynx
