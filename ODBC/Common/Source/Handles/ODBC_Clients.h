// Applications that expect other answers than the usual ones, and how the driver knows them without being told: each
// asks SQLGetInfo the same questions in the same order whenever it connects.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "Handles/ODBC_Platform.h"

namespace odbc {

// SQL Server Management Studio shows in two steps: caMicrosoftSMS_0 soon after the connect, caMicrosoftSMS when it
// goes on to read data.
enum class TClientApplication : uint8_t {
  caMicrosoftJet,
  caMicrosoftSMS_0,
  caMicrosoftSMS,
  caTableau,
  caAlteryx,
  caFileMaker,
  caDBeaver,
  caAltovaMapForce,
};
using enum TClientApplication;

// Management Studio takes longer texts only as long data.
constexpr uint32_t kLongestStudioVarchar = 2000;

// The applications that were recognised. None is ever forgotten. For any thread.
class TClientApplications {
 public:
  bool Has(TClientApplication application) const { return bits_ & BitOf(application); }
  void Add(TClientApplication application) { bits_ |= BitOf(application); }

 private:
  static constexpr unsigned BitOf(TClientApplication application) { return 1u << static_cast<unsigned>(application); }

  std::atomic<unsigned> bits_ = 0;
};

// Follows the questions of one connection from its connect on.
class TClientDetector {
 public:
  // The applications that this question gives away. Each rule speaks once at most.
  std::vector<TClientApplication> Detect(SQLUSMALLINT infoType);

 private:
  struct TProgress {
    size_t Position = 0;
    bool HasStrayed = false;
    bool IsStopped = false;
  };
  std::array<TProgress, 8> progress_;  // of each rule
};

}  // namespace odbc
