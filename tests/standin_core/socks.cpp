#include "standin_core/socks.h"

#include <cstring>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

namespace standin {
namespace {

constexpr char version = 5;

std::string readText(const Socket& peer) {
  unsigned char length = 0;
  if (!peer.Read(&length, 1)) return "";
  std::string text(length, '\0');
  return peer.Read(text.data(), length) ? text : "";
}

bool logIn(const Socket& client, const std::optional<Accounts>& accounts, std::string& user) {
  char greeting[2];
  if (!client.Read(greeting, 2) || greeting[0] != version) return false;
  std::string methods(static_cast<unsigned char>(greeting[1]), '\0');
  if (!client.Read(methods.data(), methods.size())) return false;
  const char method = accounts ? 2 : 0;
  const bool offered = methods.find(method) != methods.npos;
  client.Write(std::string{version, offered ? method : '\xFF'});
  if (!offered || !accounts) return offered;

  char step = 0;
  if (!client.Read(&step, 1) || step != 1) return false;
  user = readText(client);
  const std::string password = readText(client);
  const auto account = accounts->find(user);
  const bool known = account != accounts->end() && account->second == password;
  client.Write(std::string{'\1', known ? '\0' : '\xFF'});
  return known;
}

// Reads an address and a port as SOCKS5 encodes them.
bool readAddress(const Socket& peer, std::string& host, std::int64_t& port) {
  char kind = 0;
  if (!peer.Read(&kind, 1)) return false;
  if (kind == 3) {
    host = readText(peer);
  } else {
    char bytes[16];
    char text[INET6_ADDRSTRLEN];
    if (!peer.Read(bytes, kind == 4 ? 16 : 4)) return false;
    host = inet_ntop(kind == 4 ? AF_INET6 : AF_INET, bytes, text, sizeof(text));
  }
  std::uint16_t number = 0;
  if (!peer.Read(&number, 2)) return false;
  port = ntohs(number);
  return true;
}

std::string portBytes(std::int64_t port) {
  const std::uint16_t number = htons(static_cast<std::uint16_t>(port));
  return {reinterpret_cast<const char*>(&number), 2};
}

constexpr std::size_t largestDatagram = 8192;  // the core cuts off the rest

struct Target {
  sockaddr_in Address{};
  std::string_view Payload;
};

// Reads a datagram from the client, to an IPv4 address or a name.
std::optional<Target> targetOf(std::string_view datagram) {
  datagram = datagram.substr(0, largestDatagram);
  if (datagram.size() < 5 || datagram[2] != 0 || (datagram[3] != 1 && datagram[3] != 3)) return std::nullopt;
  const bool isName = datagram[3] == 3;
  const std::size_t start = isName ? 5 : 4;
  const std::size_t length = isName ? static_cast<unsigned char>(datagram[4]) : 4;
  if (datagram.size() <= start + length + 2) return std::nullopt;  // an empty payload is dropped too
  Target target;
  target.Address.sin_family = AF_INET;
  const std::string host(datagram.substr(start, length));
  if (!isName) std::memcpy(&target.Address.sin_addr, host.data(), 4);
  else if (host == "localhost") target.Address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  else return std::nullopt;
  std::memcpy(&target.Address.sin_port, &datagram[start + length], 2);
  target.Payload = datagram.substr(start + length + 2);
  return target;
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

std::string headerFrom(const sockaddr_in& source) {
  std::string header("\0\0\0\1", 4);
  header.append(reinterpret_cast<const char*>(&source.sin_addr), 4);
  return header.append(reinterpret_cast<const char*>(&source.sin_port), 2);
}

}  // namespace

std::optional<SocksRequest> ReceiveRequest(const Socket& client, const std::optional<Accounts>& accounts) {
  SocksRequest request;
  char head[3];
  if (!logIn(client, accounts, request.User) || !client.Read(head, 3)) return std::nullopt;
  if (!readAddress(client, request.Host, request.Port)) return std::nullopt;
  if (head[1] != SocksRequest::Connect && head[1] != SocksRequest::Associate) return std::nullopt;
  request.Command = static_cast<SocksRequest::Kind>(head[1]);
  return request;
}

void Answer(const Socket& client, bool granted, std::int64_t port) {
  const std::string loopback("\x7F\0\0\1", 4);
  client.Write(std::string{version, granted ? '\0' : '\1', '\0', '\1'} + loopback + portBytes(port));
}

void RelayDatagrams(const Socket& client, const std::string& redirect, const Count& up, const Count& down) {
  const Result<Socket> inner = Listen(Network::Udp, "127.0.0.1", 0, Sharing::Alone);
  const Result<Socket> outer = Listen(Network::Udp, "0.0.0.0", 0, Sharing::Alone);
  if (!inner || !outer) return Answer(client, false);
  Answer(client, true, PortOf(*inner));
  Redirection redirection(redirect);
  sockaddr_in user{};
  std::string buffer(65536, '\0');
  while (true) {
    pollfd ends[] = {
        {client.Number(), POLLIN, 0}, {inner->Number(), POLLIN, 0}, {outer->Number(), POLLIN, 0}};
    if (poll(ends, 3, -1) < 0 || ends[0].revents) return;
    sockaddr_in from{};
    socklen_t length = sizeof(from);
    const int source = ends[1].revents ? inner->Number() : outer->Number();
    const ssize_t bytes =
        recvfrom(source, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&from), &length);
    if (bytes < 0) continue;
    const std::string_view datagram(buffer.data(), static_cast<std::size_t>(bytes));
    if (source == outer->Number()) {
      redirection.Undo(from);
      const std::string packed = headerFrom(from).append(datagram);
      sendto(inner->Number(), packed.data(), packed.size(), 0, reinterpret_cast<sockaddr*>(&user),
             sizeof(user));
      down(bytes);
    } else if (auto target = targetOf(datagram)) {
      redirection.Apply(target->Address);
      user = from;
      sendto(outer->Number(), target->Payload.data(), target->Payload.size(), 0,
             reinterpret_cast<const sockaddr*>(&target->Address), sizeof(target->Address));
      up(static_cast<std::int64_t>(target->Payload.size()));
    }
  }
}

Socket DialThrough(Socket server, const std::string& user, const std::string& password,
                   const std::string& host, std::int64_t port) {
  const auto text = [](const std::string& value) { return static_cast<char>(value.size()) + value; };
  char answer[2];
  if (!server.Write(std::string{version, '\1', user.empty() ? '\0' : '\2'}) || !server.Read(answer, 2))
    return Socket();
  if (answer[1] == 2) {
    server.Write('\1' + text(user) + text(password));
    if (!server.Read(answer, 2) || answer[1] != 0) return Socket();
  }
  server.Write(std::string{version, '\1', '\0', '\3'} + text(host) + portBytes(port));
  char head[3];
  std::string boundHost;
  std::int64_t boundPort = 0;
  if (!server.Read(head, 3) || head[1] != 0 || !readAddress(server, boundHost, boundPort)) return Socket();
  return server;
}

}  // namespace standin
