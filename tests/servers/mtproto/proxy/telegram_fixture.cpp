#include "servers/mtproto/proxy/telegram_fixture.h"

#include <sys/socket.h>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/random.h"
#include "net/own_network_fixture.h"
#include "servers/relay/address.h"

namespace test {
namespace {

using namespace std::string_literals;
using servers::mtproto::Cipher;
using servers::mtproto::CipherStart;

constexpr std::size_t digestPlace = 11;
constexpr std::size_t digestSize = 32;
constexpr std::size_t headerSize = 64;
constexpr std::size_t shortestAnswer = 138;  // up to the length of its random bytes

std::string keyOf(const std::string& secret) { return HexDecode(secret).value().substr(1, 16); }

std::string sized(const std::string& bytes) {
  std::string text;
  servers::AppendShort(text, static_cast<std::uint16_t>(bytes.size()));
  return text + bytes;
}

std::string reversed(const std::string& text) { return {text.rbegin(), text.rend()}; }

Cipher mixed(const std::string& start, const std::string& key) {
  CipherStart cipher = CipherStart::At(start);
  if (!key.empty()) cipher.Key = Sha256(cipher.Key + key);
  return Cipher(cipher);
}

// A header with the ciphers of both directions; the one for what is sent continues behind it.
struct Header {
  explicit Header(std::string plain, const std::string& key)
      : Bytes(plain), Out(mixed(plain.substr(8, 48), key)), In(mixed(reversed(plain.substr(8, 48)), key)) {
    Out.Apply(Bytes);
    Bytes.replace(0, 56, plain, 0, 56);
  }
  std::string Bytes;
  Cipher Out;
  Cipher In;
};

Header newHeader(const std::string& key) {
  return Header(RandomBytes(56) + "\xdd\xdd\xdd\xdd\x02\x00\x01\x02"s, key);
}

std::string inRecords(const Header& header) {
  std::string records(servers::mtproto::ChangeOfCipher);
  servers::mtproto::AppendRecords(records, header.Bytes);
  return records;
}

}  // namespace

std::string TelegramApp::HelloWith(const std::string& secret, UnixMs now) {
  const std::string domain = HexDecode(secret).value().substr(17);
  const std::string name = sized("\0"s + sized(domain));
  std::string body =
      "\x03\x03"s + std::string(digestSize, '\0') + '\x20' + RandomBytes(32) +
      sized("\x1a\x1a\x13\x02\x13\x01"s) + "\x01\x00"s +
      sized("\x1a\x1a\x00\x00"s + "\x00\x00"s + sized(name) + "\x00\x15"s + sized(std::string(400, '\0')));
  const std::string message = "\x01\x00"s + sized(body);
  std::string hello = "\x16\x03\x01"s + sized(message);
  std::string digest = HmacSha256(keyOf(secret), hello);
  for (int i = 0; i < 4; ++i) digest[28 + i] ^= static_cast<char>(now / 1000 >> 8 * i);
  return hello.replace(digestPlace, digestSize, digest);
}

std::string TelegramApp::ReadAnswer(Line& line) {
  std::string answer = line.Read(shortestAnswer);
  if (answer.size() < shortestAnswer || !answer.starts_with("\x16\x03\x03")) return answer;
  servers::FieldReader length(std::string_view(answer).substr(shortestAnswer - 2));
  return answer + line.Read(length.Short());
}

TelegramApp::TelegramApp(std::int64_t port, const std::string& secret, UnixMs now,
                         const std::string& proxyHeader)
    : line_(static_cast<std::uint16_t>(port)) {
  const std::string hello = HelloWith(secret, now);
  line_.Send(proxyHeader + hello);
  std::string answer = ReadAnswer(line_);
  if (answer.size() <= shortestAnswer) return;
  const std::string digest = answer.substr(digestPlace, digestSize);
  answer.replace(digestPlace, digestSize, digestSize, '\0');
  isAdmitted_ = digest == HmacSha256(keyOf(secret), hello.substr(digestPlace, digestSize) + answer);
  if (!isAdmitted_) return;
  Header header = newHeader(keyOf(secret));
  line_.Send(inRecords(header));
  out_.emplace(std::move(header.Out));
  in_.emplace(std::move(header.In));
}

std::string TelegramApp::HeaderWith(const std::string& secret) { return inRecords(newHeader(keyOf(secret))); }

std::string TelegramApp::Say(const std::string& text) {
  if (!isAdmitted_) return "";
  std::string sent = text, records, received;
  out_->Apply(sent);
  servers::mtproto::AppendRecords(records, sent);
  line_.Send(records);
  while (received.size() < text.size()) {
    const std::string header = line_.Read(5);
    if (header.size() < 5) break;
    servers::FieldReader length(std::string_view(header).substr(3));
    received += line_.Read(length.Short());
  }
  in_->Apply(received);
  return received;
}

DataCentres::DataCentres() {
  for (const std::string address : {"149.154.175.50", "149.154.167.51", "149.154.167.91", "149.154.175.10"}) {
    RunInOwnNetwork("ip addr replace " + address + "/32 dev lo");
    servers_.emplace_back(Echo, std::nullopt, address, 443);
  }
}

void DataCentres::Echo(Peer& peer) {
  const std::string plain = peer.Read(headerSize);
  if (plain.size() < headerSize) return;
  Cipher in = mixed(plain.substr(8, 48), "");
  Cipher out = mixed(reversed(plain.substr(8, 48)), "");
  std::string header = plain;
  in.Apply(header);
  if (header.substr(56, 4) != "\xdd\xdd\xdd\xdd") return;
  std::string bytes(64 << 10, '\0');
  while (true) {
    const ssize_t got = recv(peer.Descriptor(), bytes.data(), bytes.size(), 0);
    if (got <= 0) return;
    std::string part = bytes.substr(0, static_cast<std::size_t>(got));
    in.Apply(part);
    out.Apply(part);
    peer.Write(part);
  }
}

}  // namespace test
