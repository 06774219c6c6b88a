// The statuses of HTTP, and the exception that carries one.
#pragma once

#include "Transport/Vio.h"

namespace rynx {

// A name has the value of its number.
enum class TKvHttpStatusCode : int16_t {
  scUnknown = 0,
#define X(name, number) name = number,
#include "Http/HttpStatus.inc"
#undef X
};
using enum TKvHttpStatusCode;

// scUnknown for a number without a name.
constexpr TKvHttpStatusCode HttpStatusCodeFromNumber(int32_t code) {
#define X(name, number) \
  if (code == number) return name;
#include "Http/HttpStatus.inc"
#undef X
  return scUnknown;
}

// It is a failure of a transport, so that whoever opens a tunnel need not know that it is one.
class HttpException : public SocketException {
 public:
  explicit HttpException(std::string message) : HttpException(0, std::move(message)) {}
  HttpException(TKvHttpStatusCode status, std::string message)
      : HttpException(static_cast<int32_t>(status), std::move(message)) {}
  HttpException(int32_t code, std::string message, std::string serverMessage = {})
      : SocketException(std::move(message)), code_(code), serverMessage_(std::move(serverMessage)) {}

  // 0 where the failure has no status.
  int32_t Code() const { return code_; }
  TKvHttpStatusCode StatusCode() const { return HttpStatusCodeFromNumber(code_); }
  // The body that came with the status.
  const std::string& ServerMessage() const { return serverMessage_; }

 private:
  int32_t code_;
  std::string serverMessage_;
};

}  // namespace rynx
