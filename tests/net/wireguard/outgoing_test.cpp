#include "net/wireguard/outgoing.h"

#include <gtest/gtest.h>

namespace net::wireguard {
namespace {

// Otherwise the peer's TCP would take some for lost.
TEST(WireguardOutgoing, DatagramsLeaveSealedAndInTheirOrder) {
  Secret key;
  key.fill(7);
  const auto plainOf = [](std::uint64_t number) {
    return std::string(number * 31 % 1400, static_cast<char>(number));
  };
  std::uint64_t made = 0;
  std::string left;
  {
    Partner partner;
    Outgoing outgoing(partner,
                      [&](const Path&, std::string_view datagrams, std::size_t) { left += datagrams; });
    Outgoing::Run run;
    for (std::uint64_t i = 0; i < 2000; ++i) {
      for (const std::uint64_t end = made + 1 + i * 7 % 40; made < end; ++made) {
        const std::string datagram = plainOf(made) + std::string(sizeof(Tag), '\0');
        const Sealing sealing{key, made, datagram.size()};
        Copy(AsBytes(datagram), run.Add({}, datagram.size(), &sealing));
      }
      outgoing.Send(run, i % 50 > 0);
      ASSERT_TRUE(run.IsEmpty());
    }
  }
  Aead cipher;
  std::array<std::uint8_t, 1400> plain;
  Bytes rest = AsBytes(left);
  for (std::uint64_t number = 0; number < made; ++number) {
    const std::string expected = plainOf(number);
    const Buffer content = Buffer(plain).first(expected.size());
    ASSERT_TRUE(cipher.Open(key, number, rest.first(expected.size() + sizeof(Tag)), {}, content)) << number;
    ASSERT_EQ(AsText(content), expected);
    rest = rest.subspan(expected.size() + sizeof(Tag));
  }
  EXPECT_TRUE(rest.empty());
}

}  // namespace
}  // namespace net::wireguard
