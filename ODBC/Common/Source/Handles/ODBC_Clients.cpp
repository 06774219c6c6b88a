/*
 * Matches the stream of SQLGetInfo questions against several fixed sequences at once, one place
 * per rule. A question moves a rule forward, counts as a stray or ends that rule, and a rule that
 * has run to its end names its application and falls silent.
 */
#include "Handles/ODBC_Clients.h"

#include <initializer_list>
#include <optional>

namespace odbc {
namespace {

// How many other questions may come between the expected ones.
enum class TStrays : uint8_t { sNone, sOneInAll, sOneAtATime };
using enum TStrays;

constexpr struct TRule {
  TClientApplication Application;
  TStrays Strays;
  std::initializer_list<SQLUSMALLINT> InfoTypes;
  std::optional<SQLUSMALLINT> Awaited = {};  // comes last, after any number of others
} kRules[] = {
    {caMicrosoftSMS_0,
     sOneAtATime,
     {23, 24, 81, 79, 83, 78, 81, 72, 82, 44, 43, 144, 150, 167, 146, 151, 168, 111, 16}},
    {caMicrosoftSMS,
     sOneAtATime,
     {23, 24, 81, 79, 83, 78, 81, 72, 82, 44, 43, 144, 150, 167, 146, 151, 168, 111, 16, 23, 24, 46, 17},
     SQL_QUOTED_IDENTIFIER_CASE},
    {caTableau, sOneInAll, {23, 24, 81, 46, 23, 17, 18, 7, 152, 118, 92}},
    {caAlteryx, sNone, {23, 24, 81, 111, 39, 29, 17, 18, 13, 16, 6}},
    {caAlteryx, sNone, {23, 24, 81, 1750, 6, 1, 17, 23, 24, 81}},
    {caFileMaker, sNone, {23, 24, 81, 52, 105, 17}},
    {caDBeaver, sNone, {77, 1, 23, 24, 81, 6, 7}},
    {caAltovaMapForce, sNone, {23, 24, 81, 18, 7, 17, 6, 47}},
};

}  // namespace

std::vector<TClientApplication> TClientDetector::Detect(SQLUSMALLINT infoType) {
  static_assert(std::size(kRules) == std::tuple_size_v<decltype(progress_)>);
  std::vector<TClientApplication> recognised;
  for (size_t i = 0; i < progress_.size(); ++i) {
    const TRule& rule = kRules[i];
    TProgress& progress = progress_[i];
    if (progress.IsStopped) continue;

    // With every expected question seen, a rule gets here again only if it awaits one more; others
    // pass uncounted.
    bool isRecognised = false;
    if (progress.Position == rule.InfoTypes.size()) {
      isRecognised = infoType == rule.Awaited;
    } else if (infoType == std::data(rule.InfoTypes)[progress.Position]) {
      isRecognised = ++progress.Position == rule.InfoTypes.size() && !rule.Awaited;
      // The next gap may hold a stray again; under sOneInAll the mark stays for good.
      if (rule.Strays == sOneAtATime) progress.HasStrayed = false;
    } else {
      // Tests the mark before setting it, so a first stray is forgiven: under sOneInAll, 23, 24,
      // 5, 81 goes on, and one more stray ends the rule. Position stays, as the expected question
      // is still due.
      progress.IsStopped = rule.Strays == sNone || progress.HasStrayed;
      progress.HasStrayed = true;
    }
    if (!isRecognised) continue;
    progress.IsStopped = true;
    recognised.push_back(rule.Application);
  }
  return recognised;
}

}  // namespace odbc
