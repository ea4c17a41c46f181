#include "core/config/socket_files.h"

#include <filesystem>

#include <sys/socket.h>
#include <sys/un.h>

#include "base/files/descriptor.h"
#include "base/json/json.h"

namespace core {
namespace {

enum class SocketFile { Other, InUse, Stale };

SocketFile stateOf(const std::string& path) {
  sockaddr_un address{.sun_family = AF_UNIX};
  std::error_code error;
  if (!path.starts_with('/') || path.size() >= sizeof address.sun_path ||
      !std::filesystem::is_socket(std::filesystem::symlink_status(path, error)))
    return SocketFile::Other;
  path.copy(address.sun_path, path.size());
  const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const bool isConnected =
      ::connect(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  return !isConnected && errno == ECONNREFUSED ? SocketFile::Stale : SocketFile::InUse;
}

}  // namespace

std::string SocketPathOf(const InboundConfig& inbound) {
  const json::value listen = ParseJson(inbound.Listen.Text).value_or(nullptr);
  const std::string_view text = listen.is_string() ? std::string_view(listen.get_string()) : "";
  if (!text.starts_with('/') && !text.starts_with('@')) return "";
  return std::string(text.substr(0, text.find(',')));
}

bool IsSocketInUse(const std::string& path) { return stateOf(path) == SocketFile::InUse; }

void RemoveStaleSockets(const Config& config) {
  std::error_code ignored;
  for (const InboundConfig& inbound : config.InboundConfigs)
    if (const std::string path = SocketPathOf(inbound); stateOf(path) == SocketFile::Stale)
      std::filesystem::remove(path, ignored);
}

}  // namespace core
