/*
 * Finds a running panel through /proc. The kernel's TCP tables give the inodes of the sockets that
 * listen on the port, and a process counts if it runs the same executable as this one and has a
 * descriptor open on one of them. Both sides meet as text, such as "socket:[41302]". Unless the
 * database is PostgreSQL, the process must also have the database folder open.
 */
#include "app/running_panel.h"

#include <filesystem>
#include <set>

#include "base/files/files.h"
#include "base/text/text.h"

namespace app {
namespace {

namespace fs = std::filesystem;

// Returns the links that /proc/PID/fd has for the sockets that listen on the port.
std::set<std::string> socketsAt(std::int64_t port) {
  constexpr std::string_view listening = "0A";
  // The tables write a port as four upper-case hex digits: 2053 gives ":0805", the end of
  // "0100007F:0805".
  const std::string suffix = fmt::format(":{:04X}", port);
  std::set<std::string> sockets;
  for (const char* table : {"/proc/net/tcp", "/proc/net/tcp6"})
    for (const std::string& line : Split(ReadFile(table).value_or(""), '\n')) {
      // "  0: 0100007F:0805 00000000:0000 0A 00000000:00000000 00:00000000 00000000     0        0 41302 ..."
      std::vector<std::string> words = Split(line, ' ');
      // Padding between the columns leaves empty words, which would shift the indexes: 1 is the
      // local address, 3 the state, 9 the inode.
      std::erase(words, "");
      if (words.size() > 9 && words[1].ends_with(suffix) && words[3] == listening)
        sockets.insert(fmt::format("socket:[{}]", words[9]));
    }
  return sockets;
}

std::string linkTarget(const fs::path& link) {
  std::error_code error;
  // A link that can't be read gives "".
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
  // A process that has ended, or whose descriptors this user may not list, gives an empty set.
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
