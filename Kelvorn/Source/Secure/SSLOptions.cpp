/*
 * Reads certificate and key files into the options' storage, keeping private keys apart from the
 * certificates.
 */
#include "Secure/SSLOptions.h"

#include "Base/Files.h"

namespace kelvorn {
namespace {

// A storage may save the rest.
TBytes WithoutPrivateKeys(std::string_view file) {
  constexpr std::string_view kBegin = "-----BEGIN ", kKey = "PRIVATE KEY-----";
  TBytes rest;
  while (!file.empty()) {
    // Searching from 1 skips the marker that the block itself begins with. Without a further
    // marker the block is all that is left.
    const std::string_view block = file.substr(0, file.find(kBegin, 1));
    file.remove_prefix(block.size());
    if (block.find(kKey) == block.npos) rest.insert(rest.end(), block.begin(), block.end());
  }
  return rest;
}

// Returns its name in the list.
std::string Import(TKvStorageList& list, const std::string& prefix, const std::string& file, TSecretBytes key = {}) {
  // With two items in the list, the prefix "cert" gives "cert3".
  const std::string name = prefix + std::to_string(list.GetCount() + 1);
  return list.Add({name, WithoutPrivateKeys(AsText(ReadFile(file))), std::move(key), file}).ItemName;
}

}  // namespace

// Storage must be set before a file is imported, and a name that is already there wins over the
// file.
void TKvSSLClientOptions::ImportFiles(const std::string& ca, const std::string& certificate, const std::string& key) {
  if (CACertName.empty() && !ca.empty()) CACertName = Import(Storage->Certificates(), "cacert", ca);
  if (CertName.empty() && !certificate.empty())
    CertName = Import(Storage->Certificates(), "cert", certificate, ReadFile(key.empty() ? certificate : key));
}

}  // namespace kelvorn
