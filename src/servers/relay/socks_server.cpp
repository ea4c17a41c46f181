/*
 * Plays the server's half of a SOCKS5 handshake up to the client's request, and packs and unpacks
 * datagrams. Receive passes one FieldReader by reference to the reader of the current stage, and
 * then learns from it whether the message was complete and how long it was. A request is stored
 * only after a login has succeeded. That last step carries no answer: the caller performs Wanted()
 * and replies with AnswerOf().
 */
#include "servers/relay/socks_server.h"

#include "base/encoding/hash.h"

namespace servers {
namespace {

constexpr char socksVersion = 5;
constexpr char loginVersion = 1;
constexpr char passwordLogin = 2;
constexpr char noMethod = '\xff';
constexpr AddressTypes requestTypes{.Name = 3, .IPv4 = 1, .IPv6 = 4};

}  // namespace

SocksVisit::Step SocksVisit::Receive(std::string_view bytes) {
  FieldReader reader(bytes);
  Step step = stage_ == Stage::Greeting ? readGreeting(reader)
              : stage_ == Stage::Login  ? readLogin(reader)
                                        : readRequest(reader);
  if (reader.IsCutShort()) return {};
  // Counts only this message, so whatever the client sent ahead stays for the next call.
  step.Taken = bytes.size() - reader.Rest().size();
  return step;
}

SocksVisit::Step SocksVisit::readGreeting(FieldReader& reader) {
  reader.Byte();
  // The inner Byte() is the number of methods: 05 02 00 02 offers the methods 0 and 2 and is
  // answered with 05 02, while 05 01 00 gets 05 ff and ends the visit.
  const std::string_view methods = reader.Bytes(reader.Byte());
  if (reader.IsCutShort()) return {};
  if (!methods.contains(passwordLogin)) return {.Answer = {socksVersion, noMethod}, .IsOver = true};
  stage_ = Stage::Login;
  return {.Answer = {socksVersion, passwordLogin}};
}

SocksVisit::Step SocksVisit::readLogin(FieldReader& reader) {
  reader.Byte();
  // May hold part of a name while the message is incomplete; the next call reads the message from
  // its start and sets it again.
  user_ = reader.Bytes(reader.Byte());
  const std::string_view password = reader.Bytes(reader.Byte());
  if (reader.IsCutShort()) return {};
  // Takes equally long wherever the texts differ, so the timing doesn't tell how much of a guess
  // was right.
  if (!EqualInConstantTime(password, password_)) return {.Answer = {loginVersion, 1}, .IsOver = true};
  stage_ = Stage::Request;
  return {.Answer = {loginVersion, 0}};
}

SocksVisit::Step SocksVisit::readRequest(FieldReader& reader) {
  reader.Byte();
  const auto command = static_cast<Command>(reader.Byte());
  reader.Byte();
  const auto target = reader.ReadAddress(requestTypes);
  if (reader.IsCutShort()) return {};
  if (!target) return {.Answer = AnswerOf(SocksReply::Failed), .IsOver = true};
  if (command != Command::Connect && command != Command::Associate)
    return {.Answer = AnswerOf(SocksReply::UnknownCommand), .IsOver = true};
  request_ = Request{user_, command, *target};
  return {.IsOver = true};
}

std::string AnswerOf(SocksReply reply, const net::Endpoint& bound) {
  std::string answer{socksVersion, static_cast<char>(reply), 0};
  AppendAddress(answer, {.Ip = bound.Ip, .Port = bound.Port}, requestTypes);
  return answer;
}

std::string PackDatagram(const Address& peer, std::string_view payload) {
  std::string datagram(3, '\0');  // reserved, and the number of a fragment
  AppendAddress(datagram, peer, requestTypes);
  return datagram.append(payload);
}

std::optional<SocksDatagram> UnpackDatagram(std::string_view bytes) {
  FieldReader reader(bytes);
  reader.Bytes(3);
  const std::optional<Address> peer = reader.ReadAddress(requestTypes);
  // With an address, all that follows it is the payload, which may be empty.
  if (!peer) return std::nullopt;
  return SocksDatagram{*peer, reader.Rest()};
}

}  // namespace servers
