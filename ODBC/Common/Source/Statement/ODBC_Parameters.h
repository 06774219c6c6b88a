// The values of a statement's parameters: read set by set out of the buffers that the application has bound, or put
// in pieces while the statement runs.
#pragma once

#include <span>

#include "Descriptors/ODBC_Descriptors.h"
#include "Values/ODBC_ParameterReader.h"

namespace odbc {

class TODBCParameters {
 public:
  // Begins with a new execution. Throws what is wrong with the bindings of these parameters.
  void Start(const TAppDescriptors& buffers, const TIPDescriptors& parameters, SQLUSMALLINT count,
             const rynx::TFormatSettings& formats);

  // The next parameter of a set (both counted from 0) whose value must be put with Put. Gives the pointer that the
  // application knows it by; nothing when all values of the set are there.
  bool AwaitsData(SQLULEN set) const { return NextAwaited(set) < values_.size(); }
  std::optional<SQLPOINTER> Ask(SQLULEN set);
  // Takes a piece of the value that was asked for last.
  void Put(const void* data, SQLLEN length);

  // Reads a whole set. Answers the most severe condition; all are reported with their row and column. The values stay
  // good until LeaveSet, which must come before the next set.
  TSQLState Read(SQLULEN set, TDiagnostics& diagnostics);
  void LeaveSet();
  std::span<const rynx::TParamValue> Values() const { return values_; }

 private:
  struct TBinding {
    TBoundBuffer Buffer;
    bool IsInput;
    TParameterReader Reader;
  };
  // A value that arrives in pieces.
  struct TPutValue {
    std::optional<std::string> Data;  // none: NULL
    bool IsPut = false;
  };

  size_t NextAwaited(SQLULEN set) const;
  SQLLEN LengthOf(const TBinding& binding, SQLULEN set) const;
  TSQLState ReadValue(size_t index, SQLULEN set);

  std::pair<uint64_t, uint64_t> boundVersions_;  // of the descriptors that the bindings were worked out from
  std::vector<TBinding> bindings_;               // may be more than the statement has parameters
  SQLLEN offset_ = 0;                            // to the places of the bindings
  std::vector<rynx::TParamValue> values_;
  std::vector<TPutValue> put_;
  size_t asked_ = 0;  // parameters of the set up to which values were asked for
};

}  // namespace odbc
