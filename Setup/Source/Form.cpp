#include "Form.h"

#include <algorithm>

#include "Handles/ODBC_ConnectionString.h"

namespace setup {
namespace {

using namespace rynx;

// The fields that have a place of their own, in their order.
constexpr struct TPlace {
  TPropertyCode Code;
  TPage Page;
  std::string_view Label = {};
} kPlaces[] = {
    {propDriver, pgNone},
    {propFileDSN, pgNone},
    {propSaveFile, pgNone},
    {propDSN, pgSource, "Data Source Name"},
    {propDescription, pgSource, "Description"},
    {propServer, pgGeneral, "Server"},
    {propPort, pgGeneral, "Port"},
    {propUsername, pgGeneral, "User"},
    {propPassword, pgGeneral, "Password"},
    {propDatabase, pgGeneral, "Database"},
};

// Any other goes to the page of the first of these words that one of its names has, or else is an advanced one.
constexpr std::pair<std::string_view, TPage> kPageWords[] = {
    {"Http", pgHTTP}, {"Proxy", pgHTTP}, {"SSH", pgSSH}, {"SSL", pgSSL}};

const TPlace* PlaceOf(const TField& field) {
  return std::ranges::find(kPlaces, field.Code, &TPlace::Code);
}

TPage PageOf(const TConnectionStringParam& keyword) {
  for (const auto& [word, page] : kPageWords)
    for (const std::string_view name : keyword.Names)
      if (name.find(word) != name.npos) return page;
  return pgAdvanced;
}

// A name of words that are run together is easier to read with blanks.
std::string LabelOf(std::string_view name) {
  if (name.find(' ') != name.npos) return std::string(name);
  std::string label;
  for (const char c : name) {
    if (!label.empty() && c != kelvorn::AsciiLower(c)) label += ' ';
    label += c;
  }
  return label;
}

template <class TSettings>
void AddFields(std::span<const TKeyword<TSettings>> keywords, std::vector<TField>& fields) {
  for (const TKeyword<TSettings>& keyword : keywords) {
    const auto normalize = [&keyword](const std::string& value) {
      TSettings settings;
      ReadKeyword(std::span(&keyword, 1), {std::string(keyword.Names[0]), value}, settings);
      // The driver does not keep every text, a description for one.
      return keyword.Kind == kkText ? value : keyword.Write(settings);
    };
    TField& field = fields.emplace_back(TField{keyword, LabelOf(keyword.Names[0]), PageOf(keyword), normalize});
    if (const TPlace* place = PlaceOf(field); place != std::end(kPlaces)) {
      field.Page = place->Page;
      field.Label = place->Label;
    }
  }
}

const TField* FindField(std::string_view name) {
  const auto found = std::ranges::find_if(Fields(), [name](const TField& field) { return field.IsNamed(name); });
  return found == Fields().end() ? nullptr : &*found;
}

}  // namespace

const std::vector<TField>& Fields() {
  static const auto& fields = *new std::vector<TField>([] {
    std::vector<TField> all;
    AddFields(MySQLKeywords(), all);
    AddFields(odbc::ODBCKeywords(), all);
    std::ranges::stable_sort(all, {}, [](const TField& field) {
      const bool isAdvancedSwitch = field.Page == pgAdvanced && field.Kind == kkBoolean;  // they stand together
      return std::tuple(field.Page, PlaceOf(field), isAdvancedSwitch);
    });
    return all;
  }());
  return fields;
}

const TField& FieldOf(TPropertyCode code) {
  return *std::ranges::find(Fields(), code, &TField::Code);
}

TForm::TForm(const TKeywordValues& keywords) : keywords_(keywords) {
  for (auto& [name, value] : keywords_)
    if (const TField* field = FindField(name); field && field->Kind == kkPassword) value = field->Normalize(value);
}

std::string TForm::Get(const TField& field) const {
  std::string shown = field.Normalize({});
  for (const auto& [name, value] : keywords_) {
    try {
      if (field.IsNamed(name) && !value.empty()) shown = field.Normalize(value);
    } catch (const EConnectionStringError&) {  // the driver passes over it, too
    }
  }
  return field.Kind == kkPassword ? UnscramblePassword(shown) : shown;
}

void TForm::Set(const TField& field, const std::string& value) {
  if (value == Get(field)) return;
  Put({std::string(field.Names[0]), field.Kind == kkPassword ? ScramblePassword(value) : value});
}

void TForm::Put(const TKeywordValue& keyword) {
  const TField* const field = FindField(keyword.Name);
  std::string value = field && !keyword.Value.empty() ? field->Normalize(keyword.Value) : keyword.Value;
  std::erase_if(keywords_, [&](const TKeywordValue& old) {
    return field ? field->IsNamed(old.Name) : kelvorn::EqualsNoCase(old.Name, keyword.Name);
  });
  if (!value.empty()) keywords_.push_back({keyword.Name, std::move(value)});
}

const TField& TForm::FirstToFill() const {
  return FieldOf(Get(propUsername).empty() || !Get(propPassword).empty() ? propUsername : propPassword);
}

std::string TForm::ConnectionString() const {
  std::string text;
  for (const auto& [name, value] : keywords_) AppendKeyword(text, name, value);
  return text;
}

}  // namespace setup
