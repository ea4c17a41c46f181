#include "standin_core/vless.h"

#include <cstring>
#include <map>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/encoding/encoding.h"

namespace standin {
namespace {

constexpr std::size_t largestDatagram = 8192;
constexpr std::size_t headSize = 12;  // of a frame with an IPv4 address

std::optional<std::uint16_t> readShort(const Socket& peer) {
  std::uint16_t number = 0;
  return peer.Read(&number, 2) ? std::optional(ntohs(number)) : std::nullopt;
}

std::string shortBytes(std::size_t number) {
  return {static_cast<char>(number >> 8), static_cast<char>(number)};
}

std::optional<std::string> readHost(const Socket& peer) {
  char kind = 0;
  if (!peer.Read(&kind, 1)) return std::nullopt;
  if (kind == 2) {
    unsigned char length = 0;
    if (!peer.Read(&length, 1)) return std::nullopt;
    std::string name(length, '\0');
    return peer.Read(name.data(), length) ? std::optional(name) : std::nullopt;
  }
  char bytes[16];
  char text[INET6_ADDRSTRLEN];
  if (!peer.Read(bytes, kind == 3 ? 16 : 4)) return std::nullopt;
  return inet_ntop(kind == 3 ? AF_INET6 : AF_INET, bytes, text, sizeof text);
}

// Replies to redirected datagrams come from where the client has sent them to.
class Redirection {
 public:
  explicit Redirection(const std::string& to) : isActive_(inet_pton(AF_INET, to.c_str(), &to_) == 1) {}

  void Apply(sockaddr_in& target) {
    if (!isActive_) return;
    asked_[target.sin_port] = target.sin_addr;
    target.sin_addr = to_;
  }

  void Undo(sockaddr_in& source) const {
    const auto asked = asked_.find(source.sin_port);
    if (asked != asked_.end()) source.sin_addr = asked->second;
  }

 private:
  in_addr to_{};
  const bool isActive_;
  std::map<in_port_t, in_addr> asked_;  // by port
};

struct Datagram {
  sockaddr_in Target{.sin_family = AF_INET};
  std::string Payload;
};

// Reads a frame with a datagram to an IPv4 address or to localhost. Returns nullopt for anything else, which
// ends the connection.
std::optional<Datagram> readDatagram(const Socket& client) {
  const auto size = readShort(client);
  std::string head(size.value_or(0), '\0');
  if (head.size() < headSize - 1 || !client.Read(head.data(), head.size())) return std::nullopt;
  Datagram datagram;
  std::memcpy(&datagram.Target.sin_port, &head[5], 2);
  if (head[7] == 1) std::memcpy(&datagram.Target.sin_addr, &head[8], 4);
  else if (head.substr(9) == "localhost") datagram.Target.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  else return std::nullopt;
  const auto length = readShort(client);
  if (!length || *length > largestDatagram) return std::nullopt;
  datagram.Payload.resize(*length);
  return client.Read(datagram.Payload.data(), *length) ? std::optional(datagram) : std::nullopt;
}

std::string frameFrom(const sockaddr_in& source, std::string_view payload) {
  std::string frame = shortBytes(headSize) + std::string("\0\0\2\1\2", 5);
  frame.append(reinterpret_cast<const char*>(&source.sin_port), 2).append("\1");
  frame.append(reinterpret_cast<const char*>(&source.sin_addr), 4);
  return frame.append(shortBytes(payload.size())).append(payload);
}

}  // namespace

std::optional<VlessRequest> ReceiveVless(const Socket& client) {
  char head[19];  // the version, the id, no addons, and the command
  if (!client.Read(head, sizeof head) || head[0] != 0 || head[17] != 0) return std::nullopt;
  VlessRequest request{.Id = HexEncode({&head[1], 16})};
  if (head[18] == 3) return request;
  const auto port = readShort(client);
  const auto host = port ? readHost(client) : std::nullopt;
  if (head[18] != 1 || !host) return std::nullopt;
  request.Host = *host;
  request.Port = *port;
  return request;
}

void RelayDatagrams(const Socket& client, const std::string& redirect, const Count& up, const Count& down) {
  const Result<Socket> outer = Listen(Network::Udp, "0.0.0.0", 0, Sharing::Alone);
  if (!outer) return;
  Redirection redirection(redirect);
  std::string buffer(65536, '\0');
  bool isAnswered = false;
  while (true) {
    pollfd ends[] = {{client.Number(), POLLIN, 0}, {outer->Number(), POLLIN, 0}};
    if (poll(ends, 2, -1) < 0) return;
    if (ends[0].revents) {
      auto datagram = readDatagram(client);
      if (!datagram) return;
      redirection.Apply(datagram->Target);
      sendto(outer->Number(), datagram->Payload.data(), datagram->Payload.size(), 0,
             reinterpret_cast<const sockaddr*>(&datagram->Target), sizeof datagram->Target);
      up(std::ssize(datagram->Payload));
    }
    if (!ends[1].revents) continue;
    sockaddr_in from{};
    socklen_t length = sizeof from;
    const ssize_t bytes = recvfrom(outer->Number(), buffer.data(), buffer.size(), 0,
                                   reinterpret_cast<sockaddr*>(&from), &length);
    if (bytes < 0) continue;
    redirection.Undo(from);
    if (!std::exchange(isAnswered, true)) client.Write({"\0\0", 2});
    client.Write(frameFrom(from, {buffer.data(), static_cast<std::size_t>(bytes)}));
    down(bytes);
  }
}

}  // namespace standin
