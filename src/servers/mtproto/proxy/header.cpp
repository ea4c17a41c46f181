#include "servers/mtproto/proxy/header.h"

#include <algorithm>

#include "base/encoding/hash.h"
#include "base/random.h"

namespace servers::mtproto {
namespace {

using namespace std::string_view_literals;

constexpr std::size_t startPlace = 8;  // of key and counter
constexpr std::size_t startSize = 48;
constexpr std::size_t framingPlace = 56;
constexpr std::size_t framingSize = 4;
constexpr std::size_t centrePlace = 60;

std::string reversed(std::string_view bytes) { return {bytes.rbegin(), bytes.rend()}; }

// What the data centres read as the beginning of another protocol.
bool looksForeign(std::string_view header) {
  constexpr std::string_view beginnings[] = {"\xef"sv,
                                             "HEAD"sv,
                                             "POST"sv,
                                             "GET "sv,
                                             "OPTI"sv,
                                             "\xdd\xdd\xdd\xdd"sv,
                                             "\xee\xee\xee\xee"sv,
                                             "\x16\x03\x01\x02"sv};
  return header.substr(4, 4) == "\0\0\0\0"sv ||
         std::ranges::any_of(beginnings, [&](std::string_view known) { return header.starts_with(known); });
}

CipherStart mixed(CipherStart start, const SecretKey& key) {
  start.Key = Sha256(start.Key + key.Bytes());
  return start;
}

}  // namespace

std::optional<ClientHeader> ReadHeader(std::string bytes, const SecretKey& key) {
  const std::string_view start = std::string_view(bytes).substr(startPlace, startSize);
  const CipherStart toClient = mixed(CipherStart::At(reversed(start)), key);
  ClientHeader header{.FromClient = Cipher(mixed(CipherStart::At(start), key)), .ToClient = toClient};
  header.FromClient.Apply(bytes);
  header.Framing = bytes.substr(framingPlace, framingSize);
  if (header.Framing != "\xdd\xdd\xdd\xdd"sv && header.Framing != "\xee\xee\xee\xee"sv &&
      header.Framing != "\xef\xef\xef\xef"sv)
    return std::nullopt;
  const auto low = static_cast<std::uint8_t>(bytes[centrePlace]);
  const auto high = static_cast<std::uint8_t>(bytes[centrePlace + 1]);
  header.Centre = static_cast<std::int16_t>(high << 8 | low);
  return header;
}

std::string HeaderForCentre(const ClientHeader& client) {
  std::string header = RandomBytes(HeaderSize);
  while (looksForeign(header)) header.replace(0, startPlace, RandomBytes(startPlace));
  header.replace(startPlace, startSize, reversed(client.ToClient.Key + client.ToClient.Counter));
  header.replace(framingPlace, framingSize, client.Framing);
  const auto centre = static_cast<std::uint16_t>(client.Centre);
  header[centrePlace] = static_cast<char>(centre);
  header[centrePlace + 1] = static_cast<char>(centre >> 8);
  return header;
}

SealedHeader Seal(const std::string& header) {
  SealedHeader sealed{.Bytes = header,
                      .ToCentre = Cipher(CipherStart::At(header.substr(startPlace, startSize)))};
  sealed.ToCentre.Apply(sealed.Bytes);
  sealed.Bytes.replace(0, framingPlace, header, 0, framingPlace);
  return sealed;
}

}  // namespace servers::mtproto
