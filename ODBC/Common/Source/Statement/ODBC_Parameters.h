// The values of a statement's parameters: read set by set out of the buffers that the application has bound, or put
// in pieces while the statement runs. The columns of rows that it changes are read the same way, a row being a set.
#pragma once

#include <map>
#include <span>

#include "Descriptors/ODBC_Descriptors.h"
#include "Values/ODBC_ParameterReader.h"

namespace odbc {

class TODBCParameters {
 public:
  // Begins with a new execution. Throws what is wrong with the bindings of these parameters.
  void Start(const TAppDescriptors& buffers, const TIPDescriptors& parameters, SQLUSMALLINT count,
             const rynx::TFormatSettings& formats);
  // The same for columns, which are then added one by one. Their values are counted in that order.
  void StartColumns(const TAppDescriptors& buffers);
  void AddColumn(const TAppDescriptors& buffers, const TAppDesc& buffer, const TIPDesc& column,
                 const rynx::TFormatSettings& formats);
  // Whether the application leaves the column as it is in this row.
  bool IsIgnored(size_t index, SQLULEN set) const;
  // Whether its value was to be put later, whatever its length variable says by now.
  bool WasAwaited(size_t index) const { return put_[index].IsAwaited; }

  // The next parameter of a set (both counted from 0) whose value must be put with Put. Gives the pointer that the
  // application knows it by; nothing when all values of the set are there.
  bool AwaitsData(SQLULEN set) const { return NextAwaited(set) < values_.size(); }
  std::optional<SQLPOINTER> Ask(SQLULEN set);
  // Takes a piece of the value that was asked for last.
  void Put(const void* data, SQLLEN length);
  // Puts aside what was put for a set, so that others can follow before it is read; and brings it back for that.
  void KeepSet(SQLULEN set);
  void ResumeSet(SQLULEN set);

  // Reads a whole set. Answers the most severe condition; all are reported with set and parameter. The values stay
  // good until LeaveSet, which must come before the next set.
  TSQLState Read(SQLULEN set, TDiagnostics& diagnostics);
  // The same for one of the values, counted from 0. Reports nothing.
  TSQLState ReadValue(size_t index, SQLULEN set);
  void LeaveSet();
  std::span<const rynx::TParamValue> Values() const { return values_; }

 private:
  struct TBinding {
    TBoundBuffer Buffer;
    bool IsInput;
    TParameterReader Reader;
    bool IsColumn = false;
  };
  // A value that arrives in pieces.
  struct TPutValue {
    // Noted when the first value of the set is asked for: the application may use the variables that said so again.
    bool IsAwaited = false;
    std::optional<std::string> Data = {};  // none: NULL
    bool IsPut = false;
  };

  bool IsAwaited(size_t index, SQLULEN set) const;
  size_t NextAwaited(SQLULEN set) const;
  SQLLEN LengthOf(const TBinding& binding, SQLULEN set) const;

  std::pair<uint64_t, uint64_t> boundVersions_;  // of the descriptors that the bindings were worked out from
  std::vector<TBinding> bindings_;               // may be more than the statement has parameters
  SQLLEN offset_ = 0;                            // to the places of the bindings
  std::vector<rynx::TParamValue> values_;
  std::vector<TPutValue> put_;
  std::map<SQLULEN, std::vector<TPutValue>> kept_;
  size_t asked_ = 0;  // parameters of the set up to which values were asked for
};

}  // namespace odbc
