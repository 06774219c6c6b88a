#include "Engine/MyBackEnds.h"

#include <algorithm>

#include "Base/Text.h"
#include "Library/MySqlApiClient.h"

namespace rynx {
namespace {

constexpr std::string_view kPathParams[] = {"--basedir", "--datadir", "--character-sets-dir",
                                            "--tmpdir",  "--log-bin", "--log-bin-index"};

std::string WithPlainPath(std::string_view param, std::string_view baseFolder) {
  std::string_view path = param;
  const std::string_view name = kelvorn::TakeToken(path, "=");
  if (path.empty() || std::ranges::count(kPathParams, name) == 0) return std::string(param);
  // A slash in front stays: without it the server would work in another folder than the one that was named.
  if (path.starts_with('\\')) path.remove_prefix(1);
  std::string plain = std::string(name) + '=';
  if (name == "--basedir" && path.starts_with('.') && !baseFolder.empty())
    plain.append(baseFolder).append(baseFolder.ends_with('/') ? "" : "/");
  std::ranges::replace(plain.append(path), '\\', '/');
  return plain;
}

}  // namespace

std::unique_ptr<TMySQLAPI> SelectMySQLAPI(const TMySQLSettings& settings) {
  if (settings.Embedded) return std::make_unique<TMySQLAPIEmbedded>();
  if (settings.Direct) return std::make_unique<TMySQLAPIDirect>();
  return std::make_unique<TMySQLAPIClient>();
}

void SetEmbParams(TMySQLSettings& settings, std::string_view lines, std::string_view baseFolder) {
  settings.EmbParams.clear();
  for (lines = kelvorn::Trim(lines); !lines.empty();)
    settings.EmbParams.push_back(WithPlainPath(kelvorn::Trim(kelvorn::TakeToken(lines, "\n")), baseFolder));
}

}  // namespace rynx
