#include "net/client_stream.h"
#include "net/dial.h"
#include "net/http_url.h"

namespace net {
namespace {

constexpr char version = 5;
constexpr char noLogin = 0;
constexpr char password = 2;
constexpr std::uint16_t usualPort = 1080;

Result<std::string> readExactly(const Context& context, ClientStream& proxy, std::size_t count) {
  std::string bytes;
  while (bytes.size() < count) {
    const std::string more = TRY(proxy.Read(context, count - bytes.size()));
    if (more.empty()) return Fail("the proxy closed the connection");
    bytes += more;
  }
  return bytes;
}

Result<std::string> withLength(std::string_view text) {
  if (text.size() > 255) return Fail("a name has more than 255 bytes");
  return static_cast<char>(text.size()) + std::string(text);
}

Result<void> logIn(const Context& context, ClientStream& proxy, const HttpUrl& access) {
  const char method = access.User.empty() ? noLogin : password;
  TRY(proxy.Write(context, std::string{version, 1, method}));
  if (TRY(readExactly(context, proxy, 2)) != std::string{version, method})
    return Fail("the proxy refuses this way to log in");
  if (method == noLogin) return {};
  const std::string name = TRY(withLength(access.User));
  const std::string secret = TRY(withLength(access.Password));
  TRY(proxy.Write(context, "\x01" + name + secret));
  if (TRY(readExactly(context, proxy, 2))[1] != 0) return Fail("the proxy refuses name or password");
  return {};
}

Result<void> connect(const Context& context, ClientStream& proxy, const std::string& host,
                     std::uint16_t port) {
  constexpr char byName = 3;
  const std::string name = TRY(withLength(host));
  const std::string place = {static_cast<char>(port >> 8), static_cast<char>(port)};
  TRY(proxy.Write(context, std::string{version, 1, 0, byName} + name + place));

  const std::string answer = TRY(readExactly(context, proxy, 5));
  if (answer[1] != 0) return Fail("the proxy can't reach {}: reply {}", host, static_cast<int>(answer[1]));
  const int kind = answer[3];
  const std::size_t address = kind == byName ? 1 + static_cast<unsigned char>(answer[4]) : kind == 1 ? 4 : 16;
  TRY(readExactly(context, proxy, address + 2 - 1));  // its first byte is read already
  return {};
}

}  // namespace

Result<ClientStream> DialThroughSocks(const Context& context, const std::string& proxy,
                                      const std::string& host, std::uint16_t port) {
  const HttpUrl access = TRY(HttpUrl::Parse(proxy));
  if (!access.Scheme.starts_with("socks5")) return Fail("unsupported proxy scheme {:?}", access.Scheme);
  ClientStream stream(TRY(Dial(context, access.Host, access.Port ? access.Port : usualPort, Reach::Private)));
  TRY(Wrap(logIn(context, stream, access), "socks5"));
  TRY(Wrap(connect(context, stream, host, port), "socks5"));
  return stream;
}

}  // namespace net
