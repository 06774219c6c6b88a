#include "Library/MySqlApiClient.h"

#include "Base/Text.h"
#include "Library/MySqlLibraryConnection.h"
#include "Library/MySqlRelayThread.h"

namespace rynx {

TMySqlLibrary& TMySQLAPIClient::Library() const {
  return TMySqlLibrary::Load(libraryName_, IsEmbedded());
}

std::string TMySQLAPIClient::ClientVersion() const {
  return Library().mysql_get_client_info();
}

TLogin TMySQLAPIClient::LogIn(const TMySqlOptions& options) const {
  TMySqlLibrary& library = Library();
  CheckRoute(library, options);
  library.Start(StartArguments(options));
  return LogInThrough(library, options);
}

std::vector<std::string> TMySQLAPIEmbedded::StartArguments(const TMySqlOptions& options) const {
  std::vector<std::string> arguments = options.EmbParams;
  std::erase_if(arguments, [](const std::string& line) { return kelvorn::Trim(line).empty() || line[0] == '#'; });
  return arguments;
}

}  // namespace rynx
