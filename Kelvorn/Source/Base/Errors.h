// The exceptions of the whole driver. Below the exported functions every failure travels as one of these;
// the exported functions turn them into diagnostic records.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <utility>
#include <vector>

#include "Base/Format.h"

namespace kelvorn {

// Root of our exceptions: a message in UTF-8.
class Exception : public std::exception {
 public:
  explicit Exception(std::string message = {}) : message_(std::move(message)) {}

  const std::string& Message() const { return message_; }
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  std::string message_;
};

enum class TKvErrorCode : uint16_t {
#define X(name, message) name,
#include "Base/ErrorCodes.inc"
#undef X
};
using enum TKvErrorCode;

// The code's message text, placeholders unfilled.
const char* ErrorText(TKvErrorCode code);

// The system's words for an errno value, in English whatever locale the host program has set.
std::string SystemErrorText(int code);

// The error of the secure-connection library: cryptography, certificates, transports, TLS, SSH.
class EKvError : public Exception {
 public:
  explicit EKvError(std::string message) : EKvError(seInternalError, std::move(message)) {}
  explicit EKvError(TKvErrorCode code) : EKvError(code, std::string(ErrorText(code))) {}
  EKvError(TKvErrorCode code, std::string message) : Exception(std::move(message)), code_(code) {}

  // The code's own text with its placeholders filled.
  template <class... Args>
  static EKvError Filled(TKvErrorCode code, const Args&... args) {
    return EKvError(code, Format(ErrorText(code), args...));
  }

  TKvErrorCode ErrorCode() const { return code_; }

 private:
  TKvErrorCode code_;
};

// The error of the data-access layers, with a number of their own. While connecting it is reported as 08001.
class EZnError : public Exception {
 public:
  EZnError(int32_t code, std::string message) : Exception(std::move(message)), code_(code) {}

  int32_t ErrorCode() const { return code_; }

 private:
  int32_t code_;
};

struct ArgumentException : Exception {
  using Exception::Exception;
};
struct EArgumentOutOfRangeException : ArgumentException {
  using ArgumentException::ArgumentException;
};
struct EConvertError : Exception {
  using Exception::Exception;
  EConvertError() : Exception("Cannot convert type") {}
};
struct InvalidDataException : Exception {
  using Exception::Exception;
};
struct InvalidOperationException : Exception {
  using Exception::Exception;
};
struct JSONException : Exception {
  using Exception::Exception;
};
struct NotSupportedException : Exception {
  using Exception::Exception;
};
struct OperationCanceledException : Exception {
  using Exception::Exception;
};

// Several failures as one. Its message has theirs, a line for each.
class AggregateException : public Exception {
 public:
  using Exception::Exception;
  // All of them derive from std::exception.
  explicit AggregateException(std::vector<std::exception_ptr> exceptions);

  const std::vector<std::exception_ptr>& Exceptions() const { return exceptions_; }

 private:
  std::vector<std::exception_ptr> exceptions_;
};

}  // namespace kelvorn
