#include "servers/mtproto/proxy/proxy_protocol.h"

#include "base/text/text.h"
#include "servers/relay/address.h"

namespace servers::mtproto {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view firstVersion = "PROXY ";
constexpr std::string_view secondVersion = "\r\n\r\n\0\r\nQUIT\n"sv;
constexpr std::size_t longestLine = 107;
constexpr std::size_t longestBinary = 4096;  // with extensions, which are skipped

Result<net::Endpoint> endpointOf(std::string_view address, std::string_view port) {
  const auto number = ParseInteger(port);
  if (!number || *number < 0 || *number > 65'535) return Fail("PROXY header: no port");
  const net::Ip ip = TRY(net::Ip::Parse(address));
  return net::Endpoint{ip, static_cast<std::uint16_t>(*number)};
}

Result<std::optional<ProxyHeader>> readLine(std::string_view bytes) {
  const std::size_t end = bytes.substr(0, longestLine).find("\r\n");
  if (end == bytes.npos) {
    if (bytes.size() < longestLine) return std::nullopt;
    return Fail("PROXY header: it doesn't end");
  }
  const std::vector<std::string> words = Split(bytes.substr(0, end), ' ');
  ProxyHeader header{.Size = end + 2};
  if (words[1] == "UNKNOWN") return header;
  if (words.size() != 6 || !words[1].starts_with("TCP")) return Fail("PROXY header: unknown form");
  const net::Endpoint visitor = TRY(endpointOf(words[2], words[4]));
  const net::Endpoint server = TRY(endpointOf(words[3], words[5]));
  header.Visit = {.Local = server, .Remote = visitor};
  return header;
}

Result<std::optional<ProxyHeader>> readBinary(std::string_view bytes) {
  constexpr std::uint8_t byItself = 0x20;
  constexpr std::uint8_t forVisitor = 0x21;
  constexpr std::uint8_t tcp4 = 0x11;
  constexpr std::uint8_t tcp6 = 0x21;
  FieldReader reader(bytes.substr(secondVersion.size()));
  const std::uint8_t command = reader.Byte();
  const std::uint8_t family = reader.Byte();
  const std::size_t length = reader.Short();
  FieldReader addresses(reader.Bytes(length));
  if (length > longestBinary) return Fail("PROXY header: too long");
  if (reader.IsCutShort()) return std::nullopt;
  ProxyHeader header{.Size = bytes.size() - reader.Rest().size()};
  if (command == byItself) return header;
  if (command != forVisitor || (family != tcp4 && family != tcp6)) return Fail("PROXY header: unknown form");
  const std::size_t size = family == tcp4 ? 4 : 16;
  const std::string_view source = addresses.Bytes(size);
  const std::string_view target = addresses.Bytes(size);
  const std::uint16_t sourcePort = addresses.Short();
  const std::uint16_t targetPort = addresses.Short();
  if (addresses.IsCutShort()) return Fail("PROXY header: no address");
  header.Visit = {.Local = {net::Ip::FromBytes(target), targetPort},
                  .Remote = {net::Ip::FromBytes(source), sourcePort}};
  return header;
}

bool mayBecome(std::string_view bytes, std::string_view beginning) {
  const std::size_t size = std::min(bytes.size(), beginning.size());
  return bytes.substr(0, size) == beginning.substr(0, size);
}

}  // namespace

Result<std::optional<ProxyHeader>> ReadProxyHeader(std::string_view bytes) {
  if (bytes.starts_with(firstVersion)) return readLine(bytes);
  if (bytes.starts_with(secondVersion)) return readBinary(bytes);
  if (mayBecome(bytes, firstVersion) || mayBecome(bytes, secondVersion)) return std::nullopt;
  return Fail("PROXY header: it is missing");
}

// The family is the visitor's: of the server's address only the port may be known.
std::string ProxyHeaderFor(const net::Path& visit) {
  const bool isV4 = visit.Remote.Ip.IsV4();
  net::Ip local = visit.Local.Ip;
  if (local.IsV4() != isV4) local = isV4 ? net::Ip::FromBytes({"\0\0\0\0", 4}) : net::Ip();
  return fmt::format("PROXY {} {} {} {} {}\r\n", isV4 ? "TCP4" : "TCP6", visit.Remote.Ip.Text(), local.Text(),
                     visit.Remote.Port, visit.Local.Port);
}

}  // namespace servers::mtproto
