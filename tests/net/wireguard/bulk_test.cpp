#include "net/wireguard/bulk.h"

#include <random>

#include <gtest/gtest.h>

namespace net::wireguard {
namespace {

// Several messages of the same size, each with a key and a counter of its own.
struct Messages {
  Messages(std::size_t count, std::size_t size, std::mt19937_64& random)
      : Bytes(count, std::vector<std::uint8_t>(size + sizeof(Tag))), Keys(count), Envelopes(count) {
    for (std::size_t i = 0; i < count; ++i) {
      for (std::uint8_t& byte : Bytes[i]) byte = random();
      for (std::uint8_t& byte : Keys[i]) byte = random();
      Envelopes[i] = {&Keys[i], random(), Bytes[i]};
    }
  }

  std::vector<std::vector<std::uint8_t>> Bytes;
  std::vector<Secret> Keys;
  std::vector<Envelope> Envelopes;
};

TEST(WireguardBulk, ManyMessagesAreSealedAndOpenedAsEachWouldBeAlone) {
  std::mt19937_64 random(1);
  Aead cipher;
  for (std::size_t size = 0; size < 1500; size += 1 + size / 100) {
    Messages all(1 + random() % 20, size, random);
    const auto plain = all.Bytes;
    SealAll(all.Envelopes, cipher);
    for (std::size_t i = 0; i < plain.size(); ++i) {
      std::vector<std::uint8_t> alone(size + sizeof(Tag));
      cipher.Seal(all.Keys[i], all.Envelopes[i].Counter, std::span(plain[i]).first(size), {}, alone);
      ASSERT_EQ(all.Bytes[i], alone) << size << " bytes, message " << i << " of " << plain.size();
      all.Envelopes[i].IsDone = false;
    }

    const std::size_t forged = random() % plain.size();
    all.Bytes[forged][random() % (size + sizeof(Tag))] ^= 1 << random() % 8;
    const auto sealed = all.Bytes;
    OpenAll(all.Envelopes, cipher);
    for (std::size_t i = 0; i < plain.size(); ++i) {
      ASSERT_EQ(all.Envelopes[i].IsDone, i != forged) << size;
      if (i == forged) ASSERT_EQ(all.Bytes[i], sealed[i]) << size;
      else
        ASSERT_TRUE(std::equal(plain[i].begin(), plain[i].end() - sizeof(Tag), all.Bytes[i].begin())) << size;
    }
  }
}

}  // namespace
}  // namespace net::wireguard
