#include "servers/amneziawg/kernel_peers.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::int64_t now = 1'800'000'000;  // seconds

std::string keyOf(char letter) { return Base64Encode(std::string(32, letter)); }

class KernelPeersTest : public testing::Test {
 protected:
  // Returns "ann:5/7" for each client with traffic.
  std::vector<std::string> read(const std::vector<KernelPeer>& reading,
                                KernelPeers::Counted counted = KernelPeers::Counted::Return) {
    std::vector<std::string> sums;
    for (const ClientTrafficDelta& delta : peers.Read(instance, reading, now * 1000, counted))
      sums.push_back(fmt::format("{}:{}/{}", delta.Email, delta.Up, delta.Down));
    return sums;
  }

  static KernelPeer seen(char letter, std::int64_t secondsAgo, const std::string& endpoint) {
    return {.PublicKey = keyOf(letter), .Endpoint = endpoint, .LatestHandshake = now - secondsAgo};
  }

  KernelPeers peers;
  Instance instance{.Id = 1,
                    .Peers = {{.Email = "ann", .PublicKey = HexEncode(std::string(32, 'a'))},
                              {.Email = "ben", .PublicKey = keyOf('b')}}};
};

TEST_F(KernelPeersTest, ReadsADump) {
  const auto reading = ParseDump(
      "private\tpublic\t51820\toff\n"
      "k1\t(none)\t[2001:db8::1]:5000\t10.0.0.2/32\t1700000000\t10\t20\toff\t1\n"
      "short\tline\n"
      "k2\tpsk\t(none)\t(none)\t0\t0\t0\toff\r\n");
  ASSERT_TRUE(reading);
  ASSERT_EQ(reading->size(), 2);
  EXPECT_EQ(reading->at(0).Endpoint, "[2001:db8::1]:5000");
  EXPECT_EQ(reading->at(0).LatestHandshake + reading->at(0).RxBytes + reading->at(0).TxBytes, 1700000030);
  EXPECT_EQ(reading->at(1).Endpoint, "");
  EXPECT_THAT(ParseDump("").value(), IsEmpty());
  EXPECT_EQ(ParseDump("first\nk\tp\te\ta\tsoon\t1\t2").error().Text,
            "amneziawgkern: parsing handshake \"soon\": not a number");
}

TEST_F(KernelPeersTest, EachByteIsReturnedOnce) {
  const auto counted = [](char letter, std::int64_t rx, std::int64_t tx) {
    return KernelPeer{.PublicKey = keyOf(letter), .RxBytes = rx, .TxBytes = tx};
  };
  EXPECT_THAT(read({counted('a', 5, 7), counted('b', 0, 0)}), ElementsAre("ann:5/7"));
  EXPECT_THAT(read({counted('a', 5, 7)}), IsEmpty());
  EXPECT_THAT(read({counted('a', 3, 9)}), ElementsAre("ann:3/2")) << "one counter began again";
  instance.Peers.erase(instance.Peers.begin());
  EXPECT_THAT(read({counted('a', 4, 9)}), IsEmpty()) << "nobody's";
  instance.Peers.push_back({.Email = "carl", .PublicKey = keyOf('a')});
  EXPECT_THAT(read({counted('a', 5, 9)}), ElementsAre("carl:5/9")) << "a new peer begins at zero";
  peers.Forget(1);
  EXPECT_THAT(read({counted('a', 50, 9)}, KernelPeers::Counted::Skip), IsEmpty());
  EXPECT_THAT(read({counted('a', 51, 9)}), ElementsAre("carl:1/0"));
}

TEST_F(KernelPeersTest, KnowsWhoIsConnectedFromWhere) {
  read({seen('a', 180, "192.0.2.1:5000"), seen('b', 181, "[2001:db8::1]:5000")});
  EXPECT_THAT(peers.GetOnlineClients(now * 1000), ElementsAre("ann"));
  read({seen('a', 20, "192.0.2.2:5000"), seen('b', 1801, "192.0.2.3:1")});
  instance = {.Id = 2, .Peers = {{.Email = "ann", .PublicKey = keyOf('c')}}};
  read({seen('c', 10, "192.0.2.2:7")});
  const Sightings anns{{"192.0.2.1", now - 180}, {"192.0.2.2", now - 10}};
  const Sightings bens{{"[2001:db8::1]", now - 181}};
  ClientIPs clients = peers.GetClientIPs();
  AddSighting(clients, "ben", "[2001:db8::1]", now - 200);  // the core's spelling
  EXPECT_THAT(clients, ElementsAre(testing::Pair("ann", anns), testing::Pair("ben", bens)));
}

}  // namespace
}  // namespace servers::amneziawg
