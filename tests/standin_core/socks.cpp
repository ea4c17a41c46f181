/*
 * Speaks both sides of the SOCKS5 handshake. A server calls ReceiveRequest, which logs the client
 * in and reads its target, and then Grant; a client calls DialThrough. Each read takes exactly the
 * bytes of its field, so whatever follows the handshake stays in the socket for the caller.
 */
#include "standin_core/socks.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace standin {
namespace {

constexpr char version = 5;

// Reads one length byte and that much text. A failed read gives the same empty string as an empty
// text.
std::string readText(const Socket& peer) {
  unsigned char length = 0;
  if (!peer.Read(&length, 1)) return "";
  std::string text(length, '\0');
  return peer.Read(text.data(), length) ? text : "";
}

bool logIn(const Socket& client, const std::optional<Accounts>& accounts, std::string& user) {
  char greeting[2];
  if (!client.Read(greeting, 2) || greeting[0] != version) return false;
  // Without the cast, a count above 127 could become negative and then a huge size.
  std::string methods(static_cast<unsigned char>(greeting[1]), '\0');
  if (!client.Read(methods.data(), methods.size())) return false;
  // Method 2 is user and password, 0 is no login. The answer 0xFF below tells the client that the
  // needed one wasn't offered.
  const char method = accounts ? 2 : 0;
  const bool offered = methods.find(method) != methods.npos;
  client.Write(std::string{version, offered ? method : '\xFF'});
  if (!offered || !accounts) return offered;

  char step = 0;
  // The login has a version number of its own, 1 rather than 5.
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
  // The port arrives in network byte order: the bytes 1 and 187 make 256 + 187 = 443.
  port = ntohs(number);
  return true;
}

std::string portBytes(std::int64_t port) {
  const std::uint16_t number = htons(static_cast<std::uint16_t>(port));
  return {reinterpret_cast<const char*>(&number), 2};
}

}  // namespace

std::optional<SocksRequest> ReceiveRequest(const Socket& client, const std::optional<Accounts>& accounts) {
  SocksRequest request;
  char head[3];
  if (!logIn(client, accounts, request.User) || !client.Read(head, 3)) return std::nullopt;
  if (!readAddress(client, request.Host, request.Port)) return std::nullopt;
  // The second byte is the command, and 1 asks for a connection.
  return head[1] == 1 ? std::optional(request) : std::nullopt;
}

// The explicit length keeps the zero bytes, at which the string would otherwise end.
void Grant(const Socket& client) { client.Write(std::string("\5\0\0\1\x7F\0\0\1\0\0", 10)); }

Socket DialThrough(Socket server, const std::string& user, const std::string& password,
                   const std::string& host, std::int64_t port) {
  // The length must fit in one byte, so texts may have up to 255 bytes.
  const auto text = [](const std::string& value) { return static_cast<char>(value.size()) + value; };
  char answer[2];
  if (!server.Write(std::string{version, '\1', user.empty() ? '\0' : '\2'}) || !server.Read(answer, 2))
    return Socket();
  if (answer[1] == 2) {
    server.Write('\1' + text(user) + text(password));
    if (!server.Read(answer, 2) || answer[1] != 0) return Socket();
  }
  // Kind 3 sends the host as a name, which leaves the lookup to the server.
  server.Write(std::string{version, '\1', '\0', '\3'} + text(host) + portBytes(port));
  char head[3];
  std::string boundHost;
  std::int64_t boundPort = 0;
  // The bound address isn't used, but must be read so that it doesn't mix with the data that
  // follows.
  if (!server.Read(head, 3) || head[1] != 0 || !readAddress(server, boundHost, boundPort)) return Socket();
  return server;
}

}  // namespace standin
