/*
 * Runs the client's half of a GSSAPI login through function pointers that are looked up when first
 * needed. StartAuthentication gets the credentials, imports the server's name and goes straight on
 * to FinishAuthentication, which is then called again with each token from the server. Calls whose
 * failure matters go through Check, which turns a bad status into an exception, while Call drops
 * the status. The three handles start as null, are filled in by the library and live until the
 * destructor gives them back.
 */
#include "Transport/Sspi.h"

#include "Base/Errors.h"
#include "Base/Module.h"

namespace rynx {
namespace {

using namespace std::string_view_literals;
using kelvorn::Format;

// The C interface of RFC 2744, as far as we call it.

using TStatus = uint32_t;
using THandle = void*;

// Passed to the library by address, so the order and types of the fields are fixed by its
// gss_buffer_desc. The default is its empty buffer, which may be released although nothing was put
// in.
struct TBuffer {
  size_t Length = 0;
  const char* Value = nullptr;
};

struct TOid {
  // Keeps a pointer to the bytes and no copy, so they must outlive the object, as string literals
  // do. The length is that of the view: "\x2B\x06\x01\x05\x05\x02"sv gives 6.
  constexpr TOid(std::string_view der) : Length(static_cast<uint32_t>(der.size())), Elements(der.data()) {}
  uint32_t Length;
  const char* Elements;
};

struct TOidSet {
  size_t Count;
  const TOid* Elements;
};

// Errors are in the upper half of a status. The lower half only informs: 1, which says that
// another token is expected, gives 0 under this mask and counts as success.
constexpr TStatus kErrorBits = 0xFFFF0000;
constexpr int kInitiate = 1;
constexpr int kGeneralCode = 1, kMechanismCode = 2;

constexpr TOid kPrincipalName = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01"sv;  // 1.2.840.113554.1.2.2.1
constexpr TOid kServiceOnHost = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x04"sv;  // 1.2.840.113554.1.2.1.4

// Indexed by the value of TSecurityProvider, so the order here must be that of the enumeration:
// spNTLM is 2 and finds "ntlm".
constexpr struct TPackage {
  std::string_view Name;
  TOid Mechanism;
} kPackages[] = {
    {"negotiate", "\x2B\x06\x01\x05\x05\x02"sv},             // 1.3.6.1.5.5.2
    {"kerberos", "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02"sv},  // 1.2.840.113554.1.2.2
    {"ntlm", "\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A"sv},  // 1.3.6.1.4.1.311.2.2.10
};

const TPackage& PackageOf(TSecurityProvider provider) {
  return kPackages[static_cast<size_t>(provider)];
}

// The table of library functions. The library must stay the first data member, because the
// initializers of the functions below already search it through *this.
class TGssApi {
  static constexpr const char* kName = "libgssapi_krb5.so.2";
  const kelvorn::TSharedLibrary library_{kName};

  // Each function has the mechanism's own status as its first argument.
  template <class... Args>
  auto Find(const char* name) const {
    if (auto* const function = library_.Find<TStatus(TStatus*, Args...)>(name)) return function;
    throw kelvorn::Exception(Format("This login needs the system's Kerberos library, %s", kName));
  }

 public:
  template <class... Args>
  struct TFunction {
    TFunction(const TGssApi& api, const char* name) : Call(api.Find<Args...>(name)) {}
    TStatus (*const Call)(TStatus*, Args...);
  };

  TFunction<THandle, uint32_t, const TOidSet*, int, THandle*, TOidSet**, uint32_t*> AcquireCred{*this,
                                                                                                "gss_acquire_cred"};
  TFunction<THandle, THandle*, uint32_t*, int*, TOidSet**> InquireCred{*this, "gss_inquire_cred"};
  TFunction<const TBuffer*, const TOid*, THandle*> ImportName{*this, "gss_import_name"};
  TFunction<THandle, TBuffer*, TOid**> DisplayName{*this, "gss_display_name"};
  TFunction<THandle, THandle*, THandle, const TOid*, uint32_t, uint32_t, void*, const TBuffer*, TOid**, TBuffer*,
            uint32_t*, uint32_t*>
      InitSecContext{*this, "gss_init_sec_context"};
  TFunction<TStatus, int, const TOid*, uint32_t*, TBuffer*> DisplayStatus{*this, "gss_display_status"};
  TFunction<THandle*, TBuffer*> DeleteSecContext{*this, "gss_delete_sec_context"};
  TFunction<THandle*> ReleaseCred{*this, "gss_release_cred"};
  TFunction<THandle*> ReleaseName{*this, "gss_release_name"};
  TFunction<TBuffer*> ReleaseBuffer{*this, "gss_release_buffer"};
};

const TGssApi& Api() {
  // Made by the first login that needs it. If a function is not found, the constructor throws, the
  // static stays unmade and the next call tries again.
  static const TGssApi api;
  return api;
}

// For calls that cannot fail in a way that matters.
void Call(const auto& function, auto... arguments) {
  TStatus ignored;
  function.Call(&ignored, arguments...);
}

// What the library has put into a buffer, which is then given back.
std::string Take(TBuffer& buffer) {
  // The copy must come first, since the release frees the memory. An empty buffer with a null
  // pointer gives an empty string.
  std::string text(buffer.Value, buffer.Value + buffer.Length);
  Call(Api().ReleaseBuffer, &buffer);
  return text;
}

std::string TextOf(TStatus status, int kind) {
  uint32_t more = 0;
  TBuffer text;
  Call(Api().DisplayStatus, status, kind, nullptr, &more, &text);
  // Going through c_str() cuts the text at its first zero byte, in case the length counts a
  // terminator: 5 bytes of "user\0" become "user".
  return Take(text).c_str();
}

// Calls a library function and throws if its status has an error bit: 0x000D0000 throws, 0 and 1
// return. The mechanism's own text is added only if it has set a detail, which is why that starts
// at 0.
void Check(const TPackage& package, const auto& function, auto... arguments) {
  TStatus detail = 0;
  const TStatus status = function.Call(&detail, arguments...);
  if (!(status & kErrorBits)) return;
  throw kelvorn::Exception(Format("The %s login failed: %s%s", package.Name, TextOf(status, kGeneralCode),
                                  detail == 0 ? "" : ". " + TextOf(detail, kMechanismCode)));
}

}  // namespace

TZnNTLMAuth::~TZnNTLMAuth() {
  // Handles go in the reverse order of their making. The tests for null also keep an object that
  // was never used from loading the library here.
  if (context_) Call(Api().DeleteSecContext, &context_, nullptr);
  if (target_) Call(Api().ReleaseName, &target_);
  if (credentials_) Call(Api().ReleaseCred, &credentials_);
}

std::string_view TZnNTLMAuth::UsedProtocolName() const {
  return PackageOf(package_).Name;
}

void TZnNTLMAuth::Initialize() {
  // Makes repeated calls harmless, so GetUserName and StartAuthentication can both begin with this
  // one.
  if (credentials_) return;
  const TPackage& package = PackageOf(package_);
  const TOidSet mechanisms{1, &package.Mechanism};
  // The null name stands for the user's default identity. The set of one mechanism and kInitiate
  // limit the credentials to starting logins with this package.
  Check(package, Api().AcquireCred, nullptr, 0, &mechanisms, kInitiate, &credentials_, nullptr, nullptr);
}

std::string TZnNTLMAuth::GetUserName() {
  Initialize();
  THandle name = nullptr;
  Check(PackageOf(package_), Api().InquireCred, credentials_, &name, nullptr, nullptr, nullptr);
  TBuffer text;
  Call(Api().DisplayName, name, &text, nullptr);
  // The name is a handle of its own, apart from the text made from it, so it can go before the
  // text is taken.
  Call(Api().ReleaseName, &name);
  return Take(text).c_str();
}

std::string TZnNTLMAuth::StartAuthentication(std::string_view principal, std::string_view host) {
  // The imported name doubles as the mark of a login under way: one object serves one login.
  if (target_) throw kelvorn::InvalidOperationException("The login has begun already");
  Initialize();
  // Without a principal, host "db1" gives "mysql@db1", imported as a service on a host. A
  // principal is used as it stands, with the other name type. The string must stay alive during
  // the import, as the buffer only points into it.
  const std::string name = principal.empty() ? Format("mysql@%s", host) : std::string(principal);
  const TBuffer text{name.size(), name.c_str()};
  Check(PackageOf(package_), Api().ImportName, &text, principal.empty() ? &kServiceOnHost : &kPrincipalName,
        &target_);
  return FinishAuthentication({});
}

// No flags are asked for: above all, the server gets no right to act in the user's name.
std::string TZnNTLMAuth::FinishAuthentication(std::string_view token) {
  const TPackage& package = PackageOf(package_);
  const TBuffer theirs{token.size(), token.data()};
  TBuffer ours;
  try {
    // The context is null in the first call, where the library creates it, and is carried on by
    // the later ones. The mechanism must be the one that the credentials were acquired for.
    Check(package, Api().InitSecContext, credentials_, &context_, target_, &package.Mechanism, 0, 0, nullptr, &theirs,
          nullptr, &ours, nullptr, nullptr);
  } catch (...) {
    // A failed call may still have produced a token. It is taken only to free its memory.
    Take(ours);
    throw;
  }
  return Take(ours);
}

}  // namespace rynx
