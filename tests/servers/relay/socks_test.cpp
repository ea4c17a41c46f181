/*
 * Checks both halves of a SOCKS5 client against raw bytes: the conversation that opens a
 * connection and the wrapping of UDP datagrams. The helper talk() plays the server and records
 * what the client says, up to the granted address, an error or the reply still awaited. Datagrams
 * are packed, unpacked and compared, then cut short at different places. Literals carry the s
 * suffix because a plain C string would end at its first zero byte.
 */
#include "servers/relay/socks.h"

#include <gmock/gmock.h>

namespace servers {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// Each text is a brief marker, so an expected string such as "version 4" shows both which error
// was chosen and which value was put into {}.
constexpr RelayTexts texts{
    .Dialling = "dial {}",
    .DiallingUdp = "dial udp {}",
    .Awaiting = "read {}",
    .BadVersion = "version {}",
    .BadMethod = "method {}",
    .LoginRefused = "login {}",
    .RequestRefused = "request {}",
    .BadAddressType = "address type {}",
    .ShortDatagram = "short {}",
    .BadDatagramType = "datagram type {}",
    .CutDatagram = "cut {}",
    .BoundToName = "name",
    .DatagramTooLarge = "large",
    .PendingLimit = "limit",
    .ManyWaiting = "waiting",
};

// Lets the server's bytes arrive one by one, and returns what the client sends and how it ends.
std::vector<std::string> talk(const std::string& server) {
  const Address target{.Name = "a.example", .Port = 443};
  SocksRequest request(texts, SocksRequest::Command::Connect, "anna", "pw", target);
  std::vector<std::string> said{SocksRequest::Greeting()};
  std::string arrived;
  for (const char byte : server) {
    arrived += byte;
    // Receive gets all bytes not yet taken, and only what it reports as Taken is removed, so a
    // half-arrived reply is presented again with one more byte.
    const auto step = request.Receive(arrived);
    if (!step) {
      said.push_back(step.error().Text);
      return said;
    }
    arrived.erase(0, step->Taken);
    if (!step->Answer.empty()) said.push_back(step->Answer);
  }
  // Without an address the server has stopped early, and the name of the awaited reply closes the
  // list.
  const Address* bound = request.Granted();
  said.push_back(bound ? fmt::format("granted {}{}:{}", bound->Name,
                                     bound->Name.empty() ? bound->Ip.Text() : "", bound->Port)
                       : request.Awaited());
  return said;
}

TEST(Socks, AConversationEndsAsTheServerWantsIt) {
  const std::string greeting = "\5\2\0\2"s;
  const std::string login = "\1\4anna\2pw"s;
  // The literal is split after \x09 because a hex escape would swallow the a that follows. The
  // port comes high byte first: 0x01bb is 443.
  const std::string connect =
      "\5\1\0\3\x09"s
      "a.example\1\xbb"s;
  const std::string granted = "\5\0\0\1\x7f\0\0\1\0\x50"s;

  EXPECT_THAT(talk("\5\2"s
                   "\1\0"s +
                   granted),
              ElementsAre(greeting, login, connect, "granted 127.0.0.1:80"));
  EXPECT_THAT(talk("\5\0"s + granted), ElementsAre(greeting, connect, "granted 127.0.0.1:80"));
  // A login reply that begins with 5 in place of 1 is accepted as well.
  EXPECT_THAT(talk("\5\2"s
                   "\5\0"s +
                   granted),
              ElementsAre(greeting, login, connect, "granted 127.0.0.1:80"));
  EXPECT_THAT(talk("\5\0"s
                   "\5\0\0\3\4host\0\x50"s),
              ElementsAre(greeting, connect, "granted host:80"));
  EXPECT_THAT(talk("\5\0"s
                   "\5\0\0\4"s +
                   std::string(15, '\0') + "\1\0\x50"s),
              ElementsAre(greeting, connect, "granted ::1:80"));

  EXPECT_THAT(talk("\4\0"s), ElementsAre(greeting, "version 4"));
  EXPECT_THAT(talk("\5\xff"s), ElementsAre(greeting, "method 255"));
  EXPECT_THAT(talk("\5\2"s
                   "\1\xff"s),
              ElementsAre(greeting, login, "login 255"));
  // Code 5 in the second byte is a refusal, reported without waiting for the address.
  EXPECT_THAT(talk("\5\0"s
                   "\5\5\0\1"s),
              ElementsAre(greeting, connect, "request 5"));
  EXPECT_THAT(talk("\5\0"s
                   "\5\0\0\7"s),
              ElementsAre(greeting, connect, "address type 7"));
  EXPECT_THAT(talk("\5"s), ElementsAre(greeting, "greeting reply"));
  EXPECT_THAT(talk("\5\2"s), ElementsAre(greeting, login, "auth reply"));
  EXPECT_THAT(talk("\5\0"s
                   "\5\0\0\1\x7f\0"s),
              ElementsAre(greeting, connect, "reply header"));
}

TEST(Socks, ADatagramKeepsItsAddressAndPayload) {
  for (const Address& address : {Address{.Name = "a.example", .Port = 53},
                                 Address{.Ip = net::Ip::Parse("192.0.2.1").Take(), .Port = 53},
                                 Address{.Ip = net::Ip::Parse("2001:db8::1").Take(), .Port = 65535}}) {
    const std::string packed = PackDatagram(address, "payload");
    const auto unpacked = UnpackDatagram(texts, packed);
    ASSERT_TRUE(unpacked);
    EXPECT_EQ(unpacked->Source, address);
    EXPECT_EQ(unpacked->Payload, "payload");
    // The payload has 7 bytes, so the loop stops short of the bare header: with the IPv4 address
    // that takes 4 + 4 + 2 = 10 bytes, and the sizes 0 to 9 must fail.
    for (std::size_t size = 0; size < packed.size() - 7; ++size)
      EXPECT_FALSE(UnpackDatagram(texts, std::string_view(packed).substr(0, size))) << size;
  }
  EXPECT_EQ(UnpackDatagram(texts, "\0\0\0"s).error().Text, "short 3");
  EXPECT_EQ(UnpackDatagram(texts, "\0\0\0\1\x7f"s).error().Text, "cut IPv4");
  EXPECT_EQ(UnpackDatagram(texts, "\0\0\0\3\5host"s).error().Text, "cut domain");
  EXPECT_EQ(UnpackDatagram(texts, "\0\0\0\x09\0\0"s).error().Text, "datagram type 9");
}

}  // namespace
}  // namespace servers
