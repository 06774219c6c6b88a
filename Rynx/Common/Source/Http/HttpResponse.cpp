#include "Http/HttpResponse.h"

#include <charconv>

#include "Base/Streams.h"
#include "Http/HttpParser.h"

namespace rynx {

using kelvorn::TakeToken;
using kelvorn::TKvCancellationToken;
using kelvorn::Trim;

namespace {

constexpr const char* kInvalidLength = "Protocol error: message length is invalid";
constexpr const char* kInvalidMessage = "Protocol error: message is invalid";
constexpr size_t kPiece = 32768;
constexpr size_t kLargestHeads = 1 << 20;  // with the interim ones and the trailer

// Digits only; -1 for anything else, and for what is too large.
int64_t NumberOf(std::string_view text, int base = 10) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  return error == std::errc() && end == text.data() + text.size() && text[0] != '-' ? number : -1;
}

}  // namespace

TKvHttpWebResponse::~TKvHttpWebResponse() {
  if (!connection_->IsPooled() || !LeavesConnectionOpen()) return;
  try {
    SkipContent();
    if (connection_->Buffered() == 0) connection_->TryReturnToPool();
  } catch (const std::exception&) {  // it is closed instead
  }
}

bool TKvHttpWebResponse::LeavesConnectionOpen() const {
  if (step_ <= TStep::Fields || isUntilClose_) return false;
  const std::string wish = headers_.GetName("Connection");
  return protocolVersion_ < TKvVersion{1, 1} ? TKvHttpParser::ContainsItem("keep-alive", wish)
                                             : !TKvHttpParser::ContainsItem("close", wish);
}

void TKvHttpWebResponse::SkipContent() {
  connection_->SetPatience(std::nullopt);
  while (ReadSome(nullptr, kPiece) != 0) {
  }
}

// An empty line means something here, so a connection that was closed under us must not pass for one.
std::string TKvHttpWebResponse::ReadLine(const TKvCancellationToken* token) {
  std::string line = connection_->ReadLine(token);
  if (!connection_->IsValid()) connection_->RaiseLastError();
  return line;
}

std::string TKvHttpWebResponse::ReadHeadLine(const TKvCancellationToken* token) {
  std::string line = ReadLine(token);
  headsSize_ += line.size() + 2;
  if (headsSize_ > kLargestHeads) Break("HTTP response is too large");
  return line;
}

void TKvHttpWebResponse::Break(const char* message) {
  step_ = TStep::Broken;
  throw HttpException(message);
}

void TKvHttpWebResponse::RetrieveHeaders(const TKvCancellationToken* token) {
  while (step_ <= TStep::Fields) {
    if (step_ == TStep::StatusLine) ReadStatusLine(token);
    ReadFields(token);
    if (code_ >= 200 || StatusCode() == scSwitchingProtocols) return BeginBody();
    step_ = TStep::StatusLine;
    code_ = 0;
    statusDescription_.clear();
    headers_.Clear();
  }
}

void TKvHttpWebResponse::ReadStatusLine(const TKvCancellationToken* token) {
  const std::string line = ReadHeadLine(token);
  if (!kelvorn::EqualsNoCase(line.substr(0, 5), "HTTP/")) throw HttpException("Unknown protocol");
  std::string_view rest = std::string_view(line).substr(5);
  protocolVersion_ = TKvVersion::Parse(Trim(TakeToken(rest, " ")));
  const int64_t code = NumberOf(TakeToken(rest, " "));
  if (code < 100 || code > 999) Break(kInvalidMessage);
  code_ = static_cast<int32_t>(code);
  statusDescription_ = rest;
  step_ = TStep::Fields;
}

void TKvHttpWebResponse::ReadFields(const TKvCancellationToken* token) {
  for (std::string line; !(line = Trim(ReadHeadLine(token))).empty();) {
    const auto [name, value] = TKvHttpParser::ParseKeyValue(line);
    headers_.Add(name, std::string(value));
  }
}

void TKvHttpWebResponse::BeginBody() {
  if (StatusCode() == scSwitchingProtocols || (method_ == rmCONNECT && code_ < 300)) {
    // What follows is no longer HTTP, whatever the fields say.
  } else if (const std::string* codings = headers_.TryGetValue("Transfer-Encoding")) {
    isChunked_ = TKvHttpParser::ContainsItem("chunked", *codings);
    if (isChunked_) contentLength_ = 0;
  } else if (const std::string* length = headers_.TryGetValue("Content-Length")) {
    contentLength_ = NumberOf(*length);
    if (contentLength_ < 0) Break(kInvalidLength);
  }

  if (method_ == rmHEAD || StatusCode() == scNoContent || StatusCode() == scNotModified) {
    step_ = TStep::Ended;
  } else {
    isUntilClose_ = contentLength_ < 0;
    step_ = isChunked_ ? TStep::ChunkSize : contentLength_ == 0 ? TStep::Ended : TStep::Data;
  }
}

const std::string& TKvHttpWebResponse::GetResponseHeader(std::string_view name) const {
  if (const std::string* value = headers_.TryGetValue(name)) return *value;
  throw kelvorn::Exception(kelvorn::Format("\"%s\" header field is not found", name));
}

std::vector<std::string> TKvHttpWebResponse::Cookies() const {
  return TKvHttpParser::ParseTokens(headers_.GetName("Set-Cookie"), ';');
}

int64_t TKvHttpWebResponse::RetryAfter() const {
  return std::max<int64_t>(NumberOf(headers_.GetName("Retry-After")), 0);
}

bool TKvHttpWebResponse::WaitForData(int milliseconds) {
  return step_ < TStep::Ended && (!isUntilClose_ || connection_->WaitForData(milliseconds));
}

void TKvHttpWebResponse::ReadChunkHeader() {
  const std::string line = ReadLine();
  const std::string_view digits = Trim(kelvorn::TextBefore(line, ";"));
  const int64_t size = line.empty() ? 0 : NumberOf(digits, 16);
  if (size < 0 && digits.find_first_not_of("-0123456789abcdefABCDEF") != digits.npos) {
    step_ = TStep::Broken;
    throw kelvorn::EConvertError(kelvorn::Format("'$%s' is not a valid integer value", digits.substr(0, 20)));
  }
  if (size < 0 || size > INT64_MAX - contentLength_) Break(kInvalidLength);
  contentLength_ += size;
  step_ = size == 0 ? TStep::Trailers : TStep::Data;
}

void TKvHttpWebResponse::ReadChunkEnd() {
  while (step_ == TStep::ChunkCR || step_ == TStep::ChunkLF) {
    char c = 0;
    if (connection_->Read(&c, 1) == 0 && connection_->HasFailed()) connection_->RaiseLastError();
    if (c != (step_ == TStep::ChunkCR ? '\r' : '\n')) Break(kInvalidMessage);
    step_ = step_ == TStep::ChunkCR ? TStep::ChunkLF : TStep::ChunkSize;
  }
}

size_t TKvHttpWebResponse::ReadContent(void* to, size_t count) {
  if (!isUntilClose_) count = std::min<uint64_t>(count, contentLength_ - contentRead_);
  if (connection_->Buffered() != 0) count = std::min(count, connection_->Buffered());
  const size_t came = connection_->IsValid() ? connection_->Read(to, count) : 0;
  if (came == 0 && connection_->HasFailed()) connection_->RaiseLastError();
  if (came == 0 && (!isUntilClose_ || connection_->MayHaveBeenCut())) Break(kInvalidLength);

  contentRead_ += static_cast<int64_t>(came);
  if (came == 0 || contentRead_ == contentLength_) step_ = isChunked_ ? TStep::ChunkCR : TStep::Ended;
  return came;
}

size_t TKvHttpWebResponse::ReadSome(void* to, size_t count) {
  if (count == 0) return 0;
  if (step_ == TStep::Broken) Break(kInvalidMessage);
  ReadChunkEnd();
  if (step_ == TStep::ChunkSize) ReadChunkHeader();
  if (step_ == TStep::Trailers) {
    ReadFields(nullptr);
    step_ = TStep::Ended;
  }
  return step_ == TStep::Data ? ReadContent(to, count) : 0;
}

size_t TKvHttpWebResponse::ReadBuffer(void* to, size_t count) {
  size_t done = ReadSome(to, count);
  while (done < count && step_ == TStep::Data && WaitForData(0))
    done += ReadContent(to ? static_cast<uint8_t*>(to) + done : nullptr, count - done);
  if (done != 0) ReportProgress();
  ReadChunkEnd();
  return done;
}

void TKvHttpWebResponse::ReportProgress() {
  bool cancel = false;
  if (OnProgress) OnProgress(contentLength_, contentRead_, cancel);
  if (cancel) throw kelvorn::OperationCanceledException("Data reading canceled");
}

kelvorn::TBytes TKvHttpWebResponse::ReadAsBytes(size_t most) {
  kelvorn::TBytes body;
  size_t size = 0;
  for (size_t came = 1; came != 0; size += came) {
    if (body.size() - size < 1024) body.resize(body.size() + kPiece);
    came = ReadBuffer(body.data() + size, std::min(body.size(), most) - size);
  }
  body.resize(size);
  return body;
}

std::string TKvHttpWebResponse::ReadAsString(size_t most) {
  return kelvorn::Encoding::UTF8.GetString(ReadAsBytes(most));
}

int64_t TKvHttpWebResponse::ReadToStream(std::ostream& stream) {
  const int64_t before = contentRead_;
  std::vector<char> piece(kPiece);
  while (const size_t came = ReadBuffer(piece.data(), piece.size()))
    kelvorn::WriteBlock(stream, kelvorn::AsBytes({piece.data(), came}));
  return contentRead_ - before;
}

}  // namespace rynx
