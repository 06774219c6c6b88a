// The values for one execution of a prepared statement.
#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Data/DateTime.h"
#include "Protocol/MySqlPacket.h"

namespace rynx {

// Values are added in the order of the statement's markers and stored as they travel. Clear keeps the memory.
class TMySqlParams {
 public:
  // A null that keeps the type of the column's other values saves sending the types anew.
  void AddNull(TMySqlFieldType type = mtNull) {
    AddType(type);
    nulls_[(Count() - 1) / 8] |= static_cast<char>(1 << (Count() - 1) % 8);
  }
  template <class T>
  void AddInteger(T value) {
    static_assert(std::is_integral_v<T>);
    AddType(sizeof value == 1   ? mtTiny
            : sizeof value == 2 ? mtShort
            : sizeof value == 4 ? mtLong
                                : mtLongLong,
            std::is_unsigned_v<T>);
    AppendInt<T>(values_, value);
  }
  void AddDouble(double value) {
    AddType(mtDouble);
    values_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  // In the connection's character set.
  void AddText(std::string_view text) { AddString(mtVarString, text); }
  void AddBytes(std::string_view bytes) { AddString(mtBlob, bytes); }
  void AddDecimal(std::string_view digits) { AddString(mtNewDecimal, digits); }
  // The value is what TMySqlPrepared::SendLongData has sent: bytes, or with mtVarString a text.
  void AddLongData(TMySqlFieldType type = mtBlob) {
    longData_.push_back(Count());
    AddType(type);
  }
  void AddDate(const TODBCDate& date);
  void AddTime(const TODBCTime& time);
  void AddTimeStamp(const TSQLTimeStamp& timeStamp);

  void Clear();
  size_t Count() const { return types_.size() / 2; }

  // As the server reads them: a bit for each null, two bytes for each type, and the other values.
  const std::string& Nulls() const { return nulls_; }
  const std::string& Types() const { return types_; }
  const std::string& Values() const { return values_; }
  const std::vector<size_t>& LongData() const { return longData_; }  // the numbers of those parameters

 private:
  void AddType(TMySqlFieldType type, bool isUnsigned = false) {
    constexpr char kUnsigned = static_cast<char>(0x80);
    if (Count() % 8 == 0) nulls_ += '\0';
    types_ += static_cast<char>(type);
    types_ += isUnsigned ? kUnsigned : '\0';
  }
  void AddString(TMySqlFieldType type, std::string_view bytes) {
    AddType(type);
    AppendFieldLength(values_, bytes.size());
    values_ += bytes;
  }
  void AppendDate(const TODBCDate& date);
  void AppendTime(const TODBCTime& time, uint32_t nanoseconds);

  std::string nulls_;
  std::string types_;
  std::string values_;
  std::vector<size_t> longData_;
};

}  // namespace rynx
