// The body of a TKvHttpWebRequest: writing it, and sending it.
#include <istream>
#include <iterator>

#include "Base/Streams.h"
#include "Http/HttpRequest.h"

namespace rynx {

void TKvHttpWebRequest::CheckNotChunked() const {
  if (properties_.SendChunked()) throw HttpException("You can not write buffered data when SendChunked is set");
}

void TKvHttpWebRequest::WriteBuffer(TByteView bytes) {
  CheckNotChunked();
  sendBuffer_.insert(sendBuffer_.end(), bytes.begin(), bytes.end());
}

void TKvHttpWebRequest::WriteData(std::istream& stream) {
  CheckNotChunked();
  sendBuffer_.assign(std::istreambuf_iterator<char>(stream), {});
}

void TKvHttpWebRequest::WriteAsStringParams(std::span<const std::string> params, const kelvorn::Encoding& encoding) {
  const auto encode = [&](std::string_view line) {
    if (line.find('=') == line.npos) return UrlEncode(line, encoding);
    const std::string_view name = kelvorn::TakeToken(line, "=");
    return UrlEncode(name, encoding) + "=" + UrlEncode(line, encoding);
  };
  WriteBuffer(kelvorn::AsBytes(kelvorn::Join(params, "&", encode)));
}

TByteView TKvHttpWebRequest::ReadBuffer() const {
  const int64_t length = properties_.ContentLength;
  return TByteView(sendBuffer_).first(length < 0 ? sendBuffer_.size() : std::min<size_t>(length, sendBuffer_.size()));
}

size_t TKvHttpWebRequest::Write(TByteView bytes) {
  WriteBuffer(bytes);
  return bytes.size();
}

size_t TKvHttpWebRequest::Read(void* to, size_t count) const {
  count = std::min(count, ReadBuffer().size());
  std::copy_n(sendBuffer_.begin(), count, static_cast<uint8_t*>(to));
  return count;
}

void TKvHttpWebRequest::CheckRequest() const {
  const TRequestProperties& p = properties_;
  const auto refuseIf = [](bool condition, const char* message) {
    if (condition) throw HttpException(message);
  };
  if ((p.Method == rmGET || p.Method == rmHEAD) && (p.ContentLength >= 0 || p.SendChunked()))
    throw HttpException(kelvorn::Format("Cannot send a content-body with the %s verb-type", NameOf(p.Method)));
  if (p.SendChunked()) {
    refuseIf(!p.RequestStream && !OnGetNextChunkData, "RequestStream must be assigned when SendChunked is set");
    refuseIf(!sendBuffer_.empty(), "Buffered data should not be wrote when SendChunked is set");
    return;
  }
  refuseIf((p.Method == rmPOST || p.Method == rmPUT) && p.ContentLength < 0,
           "ContentLength must be set for POST or PUT requests");
  refuseIf(p.RequestStream, "RequestStream should not be assigned when SendChunked is set");
  refuseIf(p.ContentLength > std::ssize(sendBuffer_),
           "You must write ContentLength bytes to the request buffer before calling GetResponse");
  refuseIf(p.TransferEncoding() == "chunked", "SendChunked must be set when TransferEncoding is set");
}

void TKvHttpWebRequest::SendContent() {
  if (properties_.SendChunked()) return SendChunks();
  if (properties_.ContentLength < 0) return;
  const TByteView body = ReadBuffer();
  const size_t blockSize = properties_.SendBlockSize > 0 ? properties_.SendBlockSize : body.size();
  for (size_t sent = 0; sent < body.size(); sent += blockSize)
    SendData(body.subspan(sent, std::min(blockSize, body.size() - sent)), static_cast<int64_t>(sent));
}

// A later attempt must not send what the one before has left over: the server would take that for the whole body.
void TKvHttpWebRequest::RewindStream() {
  std::istream& stream = *properties_.RequestStream;
  std::optional<std::streamoff>& start = exchange_->BodyStart;
  if (!start) {
    start = stream.tellg();
    return;
  }
  stream.clear();
  if (*start < 0 || !stream.seekg(*start)) throw HttpException("RequestStream cannot be sent a second time");
}

void TKvHttpWebRequest::SendChunks() {
  const TRequestProperties& p = properties_;
  kelvorn::TBytes buffer;
  if (p.RequestStream) {
    RewindStream();
    buffer.resize(p.SendBlockSize > 0 ? p.SendBlockSize : p.ContentLength > 0 ? p.ContentLength : 16384);
  }
  const auto nextBlock = [&](int64_t missing) {
    if (!p.RequestStream) return OnGetNextChunkData();
    return kelvorn::ReadBlock(*p.RequestStream, std::span(buffer).first(std::min(missing, std::ssize(buffer))));
  };

  const int64_t limit = p.ContentLength < 0 ? INT64_MAX : p.ContentLength;
  for (int64_t sent = 0; sent < limit;) {
    // The next block may be long in coming: what there is leaves now.
    connection_->EndWriteBuffering();
    const TByteView block = nextBlock(limit - sent);
    connection_->BeginWriteBuffering();
    if (block.empty()) break;
    connection_->WriteLine(kelvorn::Format("%X", block.size()));
    SendData(block, sent);
    connection_->WriteLine("");
    sent += std::ssize(block);
  }
  connection_->WriteLine("0\r\n");
}

void TKvHttpWebRequest::SendData(TByteView block, int64_t offset) {
  bool cancel = false;
  if (BeforeSendData) BeforeSendData(offset, properties_.ContentLength, cancel);
  if (cancel) throw kelvorn::OperationCanceledException("Data sending canceled");
  connection_->Write(block);
  abort_.ThrowIfCancellationRequested();
}

}  // namespace rynx
