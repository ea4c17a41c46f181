/*
 * Speaks the client's half of a SOCKS5 handshake and wraps datagrams, working on bytes that the
 * caller reads and sends. SocksRequest builds its login and request up front; Receive then hands
 * the bytes to the reader of the current stage, which says how many it used and what to send next.
 * The stage moves on only when a whole message has arrived, and until then an empty step asks for
 * more.
 */
#include "servers/relay/socks.h"

namespace servers {
namespace {

constexpr char version = 5;
constexpr char withoutLogin = 0;
constexpr char withPassword = 2;
constexpr AddressTypes socksTypes{.Name = 3, .IPv4 = 1, .IPv6 = 4};

std::string requestFor(SocksRequest::Command command, const Address& target) {
  std::string request{version, static_cast<char>(command), 0};
  AppendAddress(request, target, socksTypes);
  return request;
}

// The text comes from RelayTexts at run time, so fmt can't check it while compiling; it must have
// no more placeholders than the one `detail` can fill.
tl::unexpected<Error> complain(const char* text, const auto& detail) {
  return tl::unexpected(Error{fmt::format(fmt::runtime(text), detail), {}});
}

const char* nameOf(int addressType) {
  if (addressType == socksTypes.Name) return "domain";
  return addressType == socksTypes.IPv4 ? "IPv4" : "IPv6";
}

}  // namespace

bool FitsSocksLogin(std::string_view text) { return !text.empty() && text.size() <= 255; }

// User "ab" and password "xyz" give 01 02 'a' 'b' 03 'x' 'y' 'z'. Each length must fit into its
// single byte, which is why both texts have to pass FitsSocksLogin first.
std::string SocksLogin(const std::string& user, const std::string& password) {
  const auto text = [](const std::string& value) { return static_cast<char>(value.size()) + value; };
  return '\1' + text(user) + text(password);
}

SocksRequest::SocksRequest(const RelayTexts& texts, Command command, const std::string& user,
                           const std::string& password, const Address& target)
    : texts_(texts), login_(SocksLogin(user, password)), request_(requestFor(command, target)) {}

std::string SocksRequest::Greeting() { return {version, 2, withoutLogin, withPassword}; }

// After a step that took nothing, pass the same bytes again with the new ones appended, as each
// reader starts at the beginning of its message. Once granted, nothing is taken, so the target's
// bytes stay with the caller.
Result<SocksRequest::Step> SocksRequest::Receive(std::string_view bytes) {
  const FieldReader reader(bytes);
  switch (stage_) {
    case Stage::Greeting: return readMethod(reader);
    case Stage::Login: return readLogin(reader);
    case Stage::Request: return readAnswer(reader);
    case Stage::Granted: break;
  }
  return Step();
}

const char* SocksRequest::Awaited() const {
  // Indexed by the value of the stage, so the order must match that of Stage.
  constexpr const char* names[] = {"greeting reply", "auth reply", "reply header", "reply"};
  return names[static_cast<int>(stage_)];
}

Result<SocksRequest::Step> SocksRequest::readMethod(FieldReader reader) {
  const std::uint8_t spoken = reader.Byte();
  const std::uint8_t method = reader.Byte();
  if (reader.IsCutShort()) return Step();
  if (spoken != version) return complain(texts_.BadVersion, spoken);
  if (method != withoutLogin && method != withPassword) return complain(texts_.BadMethod, method);
  stage_ = method == withPassword ? Stage::Login : Stage::Request;
  // The reply 05 02 leads to the login, while 05 00 skips it and sends the request right away.
  return Step{2, method == withPassword ? login_ : request_};
}

Result<SocksRequest::Step> SocksRequest::readLogin(FieldReader reader) {
  reader.Byte();  // of the login's own version, which some servers get wrong
  const std::uint8_t status = reader.Byte();
  if (reader.IsCutShort()) return Step();
  if (status != 0) return complain(texts_.LoginRefused, status);
  stage_ = Stage::Request;
  return Step{2, request_};
}

Result<SocksRequest::Step> SocksRequest::readAnswer(FieldReader reader) {
  const std::size_t size = reader.Rest().size();
  const std::uint8_t spoken = reader.Byte();
  const std::uint8_t code = reader.Byte();
  reader.Byte();
  // The fourth byte, the address type, must be there before it is looked at below. A refusal is
  // then reported without waiting for the rest of the address.
  if (reader.Rest().empty()) return Step();
  if (spoken != version) return complain(texts_.BadVersion, spoken);
  if (code != 0) return complain(texts_.RequestRefused, code);
  const int type = static_cast<std::uint8_t>(reader.Rest()[0]);
  const std::optional<Address> bound = reader.ReadAddress(socksTypes);
  // Asked before `bound` is judged, so that an incomplete address waits for more bytes instead of
  // being reported as a bad type.
  if (reader.IsCutShort()) return Step();
  if (!bound) return complain(texts_.BadAddressType, type);
  bound_ = *bound;
  stage_ = Stage::Granted;
  // A reply with an IPv4 address has 4 + 4 + 2 = 10 bytes. If 15 have arrived, 5 remain in the
  // reader and 10 are taken; the 5 already come from the target.
  return Step{size - reader.Rest().size(), ""};
}

std::string PackDatagram(const Address& target, std::string_view payload) {
  std::string datagram(3, '\0');  // reserved, and the number of a fragment
  AppendAddress(datagram, target, socksTypes);
  return datagram.append(payload);
}

Result<SourcedDatagram> UnpackDatagram(const RelayTexts& texts, std::string_view bytes) {
  FieldReader reader(bytes);
  reader.Bytes(3);
  if (reader.Rest().empty()) return complain(texts.ShortDatagram, bytes.size());
  const int type = static_cast<std::uint8_t>(reader.Rest()[0]);
  const std::optional<Address> source = reader.ReadAddress(socksTypes);
  // Unlike a reply on a stream, a datagram can't be continued, so missing bytes are an error here.
  if (reader.IsCutShort()) return complain(texts.CutDatagram, nameOf(type));
  if (!source) return complain(texts.BadDatagramType, type);
  return SourcedDatagram{*source, reader.Rest()};
}

}  // namespace servers
