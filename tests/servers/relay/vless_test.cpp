/*
 * Compares the VLESS bytes that are built with hex written out by hand, and feeds frames back to
 * the reader. It covers the id derived for a client, the header of a request and the framed
 * datagrams, whole, cut and malformed.
 */
#include "servers/relay/vless.h"

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"

namespace servers {
namespace {

const net::Ip ip = net::Ip::Parse("192.0.2.1").Take();

TEST(VlessTest, AClientKeepsHisIdWhenHeIsRenamed) {
  // For row 7 the id depends on the secret and the row but not on the name: "ann" and "anna" get
  // the same 16 bytes.
  const std::string id = RelayId("secret", 7, "ann");
  EXPECT_EQ(id.size(), 16);
  EXPECT_EQ(id.substr(6, 2), std::string(2, '\0')) << "rules may ask for this route";
  EXPECT_EQ(RelayId("secret", 7, "anna"), id);
  for (const std::string& other : {RelayId("secret", 8, "ann"), RelayId("secret", 0, "ann"),
                                   RelayId("secret", 0, "anna"), RelayId("another", 7, "ann")})
    EXPECT_NE(other, id);
}

TEST(VlessTest, ARequestNamesItsTarget) {
  const auto requestFor = [](const std::optional<Address>& target) {
    return HexEncode(VlessRequest(std::string(16, '\x11'), target));
  };
  // Version 00, then 16 id bytes of 0x11, which give 32 ones in hex, then 00 for no add-ons.
  const std::string start = "00" + std::string(32, '1') + "00";
  EXPECT_EQ(requestFor(std::nullopt), start + "03");
  EXPECT_EQ(requestFor(Address{.Ip = ip, .Port = 443}), start + "0101bb01c0000201");
  EXPECT_EQ(requestFor(Address{.Name = "a.b", .Port = 80}), start + "01005002" + "03612e62");
}

TEST(VlessTest, FramesArriveInPieces) {
  std::string bytes;
  AppendDatagram(bytes, DatagramPlace::First, {.Ip = ip, .Port = 53}, "question");
  // The length 000c counts what lies between it and the payload's own length: 2 + 1 + 1 + 1 + 2 +
  // 5 = 12 bytes.
  EXPECT_EQ(HexEncode(bytes),
            "000c"
            "0000"
            "01"
            "01"
            "02"
            "0035"
            "01c0000201"
            "0008" +
                HexEncode("question"));
  bytes.clear();
  AppendDatagram(bytes, DatagramPlace::Later, {.Ip = ip, .Port = 53}, "answer");
  // A Size of 0 asks for more bytes and is no error, so each cut frame still gives a result.
  for (std::size_t size = 0; size < bytes.size(); ++size)
    EXPECT_EQ(ReadRelayedFrame(bytes.substr(0, size))->Size, 0) << size;
  const std::string two = bytes + bytes;
  const RelayedFrame frame = ReadRelayedFrame(two).Take();
  EXPECT_EQ(frame.Size, bytes.size());
  EXPECT_EQ(frame.Source, (Address{.Ip = ip, .Port = 53}));
  EXPECT_EQ(frame.Payload, "answer");
  EXPECT_FALSE(frame.IsEnd);
}

TEST(VlessTest, FramesMayHaveNeitherSourceNorPayload) {
  std::string bytes;
  const auto read = [&](const char* hex) { return ReadRelayedFrame(bytes = HexDecode(hex).value()); };
  EXPECT_TRUE(read("000400000300")->IsEnd);
  EXPECT_EQ(read("000400000201"
                 "0001"
                 "61")
                ->Payload,
            "a");
  EXPECT_EQ(read("000400000201"
                 "0001"
                 "61")
                ->Source,
            std::nullopt);
  EXPECT_EQ(read("000400000400")->Payload, std::nullopt) << "a sign of life";
  // Three bytes cannot hold the four fixed ones: id, status and options.
  EXPECT_FALSE(read("000300000300"));
  // The length is right here, but 09 is no known address type.
  EXPECT_FALSE(read("0009000002010200350900"));
}

}  // namespace
}  // namespace servers
