#include "core/program/executable.h"

#include <csignal>
#include <filesystem>

#include "base/files/files.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/text/text.h"

namespace core {
namespace {

constexpr const char* assetVariable = "XRAY_LOCATION_ASSET";
constexpr const char* spliceVariable = "XRAY_BUF_SPLICE";

std::string operatorsAssetFolder(const Environment& environment) {
  const std::string folder = environment.Get(assetVariable);
  return folder.empty() ? environment.Get("xray.location.asset") : folder;
}

Result<std::string> getLogPath(const Environment& environment, std::string_view key) {
  const Result<std::string> text = ReadFile(GetConfigPath(environment));
  if (!text) {
    logger::Warning("Failed to read configuration file: {}", text.error().Text);
    return tl::unexpected(text.error());
  }
  const Result<json::object> config = ParseJsonObject(*text);
  if (!config) {
    logger::Warning("Failed to parse JSON configuration: {}", config.error().Text);
    return tl::unexpected(config.error());
  }
  const json::object* log = FindObject(*config, "log");
  return std::string(log ? FindText(*log, key) : "");
}

}  // namespace

std::string GetBinaryPath(const Environment& environment) {
  return environment.GetBinFolderPath() + "/" + GetBinaryName();
}

std::string GetConfigPath(const Environment& environment) {
  return environment.GetBinFolderPath() + "/config.json";
}

std::string GetLastTemplatePath(const Environment& environment) {
  return environment.GetBinFolderPath() + "/last-template.json";
}

bool IsInstalled(const Environment& environment) {
  std::error_code error;
  return std::filesystem::exists(GetBinaryPath(environment), error);
}

std::string GeodataFolder(const Environment& environment) {
  const std::string folder = operatorsAssetFolder(environment);
  return folder.empty() ? environment.GetBinFolderPath() : folder;
}

Result<std::string> GetAccessLogPath(const Environment& environment) {
  return getLogPath(environment, "access");
}
Result<std::string> GetErrorLogPath(const Environment& environment) {
  return getLogPath(environment, "error");
}

std::string GetIPLimitLogPath(const Environment& environment) {
  return environment.GetLogFolder() + "/koripl.log";
}
std::string GetIPLimitBannedLogPath(const Environment& environment) {
  return environment.GetLogFolder() + "/koripl-banned.log";
}
std::string GetIPLimitBannedPrevLogPath(const Environment& environment) {
  return environment.GetLogFolder() + "/koripl-banned.prev.log";
}

Command CoreCommand(const Environment& environment, std::vector<std::string> arguments) {
  Command command{.Program = GetBinaryPath(environment), .Arguments = std::move(arguments)};
  if (operatorsAssetFolder(environment).empty())
    command.Environment[assetVariable] = std::filesystem::absolute(environment.GetBinFolderPath()).string();
  // The core counts a spliced download only when it ends, and never if the core is stopped first.
  if (!environment.Find(spliceVariable) && !environment.Find("xray.buf.splice"))
    command.Environment[spliceVariable] = "disable";
  return command;
}

Result<void> CheckExecutable(const Environment& environment) {
  const Context patience = Context().WithTimeout(std::chrono::seconds(5));
  const auto answer = RunCommand(patience, CoreCommand(environment, {"version"}));
  if (!answer && answer.error().Is(CannotExecute)) return tl::unexpected(answer.error());
  // How a file that is only half there ends.
  constexpr int fatal[] = {-SIGSEGV, -SIGBUS, -SIGILL};
  if (answer && std::ranges::count(fatal, answer->Status))
    return Fail("{} is damaged ({})", GetBinaryPath(environment), answer->Describe());
  return {};
}

Result<KeyPair> MakeKeyPair(const Context& context, const Environment& environment, const std::string& kind,
                            const std::string& secret) {
  std::vector<std::string> arguments{kind};
  if (!secret.empty()) arguments.insert(arguments.end(), {"-i", secret});
  const Finished finished = TRY(RunCommand(context, CoreCommand(environment, std::move(arguments))));
  if (finished.Status != 0) return Fail("{}", finished.Describe());
  // "PrivateKey: A" and "Password: B". The labels change between versions of the core.
  const std::vector<std::string> lines = Split(finished.Output, '\n');
  if (lines.size() < 2 || !lines[0].contains(':') || !lines[1].contains(':'))
    return Fail("unexpected key generator output\n");
  return KeyPair{Trim(Split(lines[0], ':')[1]), Trim(Split(lines[1], ':')[1])};
}

namespace {

constexpr const char* prefix = "trial-";

}  // namespace

// Beside the configuration that runs: other panels share the system's temporary folder.
Result<PrivateFolder> NewTrialFolder(const Environment& environment) {
  return PrivateFolder::CreateIn(environment.GetBinFolderPath(), prefix);
}

void RemoveTrialFolders(const Environment& environment) {
  PrivateFolder::RemoveAllIn(environment.GetBinFolderPath(), prefix);
}

}  // namespace core
