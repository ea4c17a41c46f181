#include "servers/mtproto/proxy/hello.h"

#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "servers/mtproto/proxy/records.h"
#include "servers/relay/address.h"

namespace servers::mtproto {
namespace {

constexpr std::size_t longest = 16 << 10;
constexpr std::size_t digestSize = 32;
constexpr std::size_t digestPlace = 11;
constexpr std::size_t provenSize = 28;  // the digest's last 4 bytes hold the time as well
constexpr std::size_t sessionIdSize = 32;
constexpr std::size_t messageHeaderSize = 4;
constexpr char clientHello = 1;

std::string firstModernCipher(std::string_view ciphers) {
  for (std::size_t i = 0; i + 1 < ciphers.size(); i += 2)
    if (ciphers[i] == '\x13') return std::string(ciphers.substr(i, 2));
  return "";
}

// Android's clients have an extension whose inside is malformed, so only the outer lengths are read.
std::string domainIn(std::string_view extensions) {
  FieldReader reader(extensions);
  while (!reader.IsCutShort() && !reader.Rest().empty()) {
    const std::uint16_t type = reader.Short();
    const std::string_view content = reader.Bytes(reader.Short());
    if (type != 0) continue;
    FieldReader names(content);
    names.Short();  // of the whole list, which has one
    names.Byte();
    return LowerAscii(names.Bytes(names.Short()));
  }
  return "";
}

Result<Hello> readMessage(std::string_view message) {
  FieldReader reader(message.substr(messageHeaderSize));
  const std::uint16_t version = reader.Short();
  Hello hello;
  hello.Digest = reader.Bytes(digestSize);
  hello.SessionId = reader.Bytes(reader.Byte());
  hello.Cipher = firstModernCipher(reader.Bytes(reader.Short()));
  reader.Bytes(reader.Byte());  // methods of compression
  hello.Domain = domainIn(reader.Bytes(reader.Short()));
  if (reader.IsCutShort() || version != Tls12 || hello.SessionId.size() != sessionIdSize ||
      hello.Cipher.empty() || hello.Domain.empty())
    return Fail("another program's hello");
  hello.Record = RecordHeader(RecordType::Handshake, Tls10, message.size()).append(message);
  hello.Record.replace(digestPlace, digestSize, digestSize, '\0');
  return hello;
}

}  // namespace

bool Hello::IsMadeWith(const SecretKey& key) const {
  const std::string expected = key.Sign(Record);
  return EqualInConstantTime(std::string_view(Digest).substr(0, provenSize),
                             std::string_view(expected).substr(0, provenSize));
}

// Programs against censorship cut the message into several records.
Result<std::optional<Hello>> HelloReader::Read(std::string_view received) {
  while (size() == 0 || message_.size() < size()) {
    const std::string_view rest = received.substr(taken_);
    FieldReader reader(rest);
    const std::uint8_t type = reader.Byte();
    const std::uint8_t major = reader.Byte();
    reader.Byte();
    const std::size_t length = reader.Short();
    if (!rest.empty() && type != static_cast<std::uint8_t>(RecordType::Handshake)) return Fail("no TLS");
    if (reader.IsCutShort()) return std::nullopt;
    if (major != 3 || length == 0 || message_.size() + length > longest) return Fail("no hello");
    const std::string_view part = reader.Bytes(length);
    if (reader.IsCutShort()) return std::nullopt;
    message_ += part;
    taken_ += RecordHeaderSize + length;
    if (message_[0] != clientHello || size() > longest) return Fail("no hello");
  }
  if (message_.size() > size() || taken_ < received.size()) return Fail("more than a hello");
  return readMessage(message_);
}

// Returns the message's size with its header, or 0 as long as that is unknown.
std::size_t HelloReader::size() const {
  FieldReader reader(message_);
  reader.Byte();
  const std::size_t high = reader.Byte();
  const std::size_t low = reader.Short();
  return reader.IsCutShort() ? 0 : messageHeaderSize + (high << 16 | low);
}

std::string AnswerTo(const Hello& hello, const SecretKey& key, const AnswerParts& parts) {
  using namespace std::string_literals;
  std::string answer = "\x16\x03\x03\x00\x7a\x02\x00\x00\x76\x03\x03"s;
  answer.append(digestSize, '\0');
  answer += '\x20' + hello.SessionId + hello.Cipher + "\x00\x00\x2e"s;
  answer += "\x00\x33\x00\x24\x00\x1d\x00\x20"s + parts.KeyShare;
  answer += "\x00\x2b\x00\x02\x03\x04"s;
  answer += ChangeOfCipher;
  answer += RecordHeader(RecordType::Data, Tls12, parts.Noise.size()) + parts.Noise;
  return answer.replace(digestPlace, digestSize, key.Sign(hello.Digest, answer));
}

}  // namespace servers::mtproto
