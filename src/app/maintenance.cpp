#include "app/maintenance.h"

#include <filesystem>
#include <set>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "changes/inbounds/migrate.h"

namespace app {
namespace {

// Splits `A=1 "B=two words"`, as systemctl quotes variables.
std::vector<std::string> unquotedWords(std::string_view text) {
  std::vector<std::string> words(1);
  bool isQuoted = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '"') isQuoted = !isQuoted;
    else if (text[i] == ' ' && !isQuoted) words.emplace_back();
    else words.back() += text[i] == '\\' && i + 1 < text.size() ? text[++i] : text[i];
  }
  return words;
}

// The variables that the service gets from systemd, such as those of `systemctl edit`. Without systemd or the
// service there are none.
Result<void> loadServiceVariables(Environment& environment) {
  constexpr std::string_view variables = "Environment=", file = "EnvironmentFiles=";
  const auto shown = RunCommand(
      Context().WithTimeout(std::chrono::seconds(10)),
      {.Program = "systemctl", .Arguments = {"show", "--property=Environment,EnvironmentFiles", "tolvi"}});
  if (!shown || shown->Status != 0) return {};
  std::vector<std::string> lines = Split(shown->Output, '\n');
  std::ranges::reverse(lines);  // a later file takes precedence
  for (const std::string& line : lines)
    if (line.starts_with(file))
      TRY(environment.LoadFile(line.substr(file.size(), line.rfind(" (") - file.size())));
  for (const std::string& line : lines)
    if (line.starts_with(variables))
      for (const std::string& word : unquotedWords(line.substr(variables.size())))
        if (const std::string name = word.substr(0, word.find('=')); !name.empty() && !environment.Find(name))
          environment.Set(name, word.substr(std::min(word.size(), name.size() + 1)));
  return {};
}

// Of the program that the Debian package installs. Its commands find the service's database from any folder.
Result<void> loadInstalledFile(Environment& environment) {
  const bool isService = environment.Find("NOTIFY_SOCKET").has_value();
  if (!isService) TRY(loadServiceVariables(environment));
  TRY(environment.LoadFile("/etc/default/tolvi"));
  const std::pair<const char*, const char*> folders[] = {{"TOLVI_DB_FOLDER", "/var/lib/tolvi"},
                                                         {"TOLVI_LOG_FOLDER", "/var/lib/tolvi/log"},
                                                         {"TOLVI_BIN_FOLDER", "/var/lib/tolvi/bin"}};
  for (const auto& [variable, folder] : folders)
    if (environment.Get(variable).empty()) environment.Set(variable, folder);
  return {};
}

Result<void> loadDotEnv(Environment& environment, const std::filesystem::path& programFolder) {
  // These never come from the file: a variable that is already set takes precedence.
  for (const char* variable : {"TOLVI_INIT_WEB_BASE_PATH", "TOLVI_LOG_LEVEL", "TOLVI_DEBUG"})
    environment.Set(variable, environment.Get(variable));
  return environment.LoadFile(Exists(".env") ? ".env" : programFolder / ".env");
}

}  // namespace

Result<void> LoadEnvironmentFile(Environment& environment) {
  std::error_code error;
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
  const bool isInstalled = program.parent_path() == "/usr/bin";
  TRY(isInstalled ? loadInstalledFile(environment) : loadDotEnv(environment, program.parent_path()));
  environment.Export();
  return {};
}

Result<std::unique_ptr<wiring::Storage>> OpenStorage(Environment& environment) {
  TRY(LoadEnvironmentFile(environment));
  const std::string path = environment.GetDBPath();
  const bool isMissing = !environment.IsPostgres() && !Exists(path);
  auto storage = TRY(wiring::Storage::Open(environment));
  if (isMissing) logger::Warning("there was no database at {}, so a new one was made", path);
  return storage;
}

Result<void> MigrateDB(wiring::Storage& storage) {
  store::ClientTombstones tombstones(storage.Now);
  store::ClientTables tables(tombstones);
  return changes::MigrateDB(storage.Database, storage.Writer, tables, storage.Settings);
}

namespace {

namespace fs = std::filesystem;

// Returns the links that /proc/PID/fd has for the sockets that listen on the port.
std::set<std::string> socketsAt(std::int64_t port) {
  constexpr std::string_view listening = "0A";
  const std::string suffix = fmt::format(":{:04X}", port);
  std::set<std::string> sockets;
  for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"})
    for (const std::string& line : Split(ReadFile(table).value_or(""), '\n')) {
      // "  0: 0100007F:0805 00000000:0000 0A 00000000:00000000 00:00000000 00000000     0        0 41302 ..."
      const auto words = WordsOf(line);
      if (words.size() > 9 && words[1].ends_with(suffix) && words[3] == listening)
        sockets.insert(fmt::format("socket:[{}]", words[9]));
    }
  return sockets;
}

std::string linkTarget(const fs::path& link) {
  std::error_code error;
  return fs::read_symlink(link, error).string();
}

// The file may have been replaced since the process started.
std::string executableOf(const fs::path& process) {
  constexpr std::string_view replaced = " (deleted)";
  std::string path = linkTarget(process / "exe");
  if (path.ends_with(replaced)) path.resize(path.size() - replaced.size());
  return path;
}

std::set<std::string> openFilesOf(const fs::path& process) {
  std::set<std::string> files;
  std::error_code error;
  for (fs::directory_iterator next(process / "fd", error), end; !error && next != end; next.increment(error))
    files.insert(linkTarget(next->path()));
  return files;
}

}  // namespace

bool RunningPanelHolds(const Environment& environment, std::int64_t port) {
  const std::set<std::string> sockets = socketsAt(port);
  std::error_code error;
  // A panel holds its claim to the folder (db/claim.h).
  const std::string folder = fs::canonical(environment.GetDBFolderPath(), error).string();
  const std::string own = executableOf("/proc/self");
  for (fs::directory_iterator next("/proc", error), end; !error && next != end; next.increment(error)) {
    if (executableOf(next->path()) != own) continue;
    const std::set<std::string> files = openFilesOf(next->path());
    const bool holds = std::ranges::any_of(sockets, [&](auto& socket) { return files.contains(socket); });
    if (holds && (environment.IsPostgres() || files.contains(folder))) return true;
  }
  return false;
}

}  // namespace app
