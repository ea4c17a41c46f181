/*
 * Checks the TUIC wire format in both directions, with the commands turned into readable text for
 * comparison. `read` feeds ReadCommand ever longer prefixes of the bytes, and `InWords` renders
 * what comes out, so an expectation is one string, whether it is a command, an error or
 * "incomplete". Written packets are compared with exact bytes, or read back.
 */
#include "servers/tuic/wire.h"

#include <gmock/gmock.h>

namespace servers::tuic {
namespace {

using namespace std::string_literals;

// The limit on a packet's data that is passed to ReadCommand.
constexpr std::size_t largest = 1500;

std::string textOf(const std::optional<Address>& address) {
  if (!address) return "none";
  return fmt::format("{}:{}", address->Name.empty() ? address->Ip.Text() : address->Name, address->Port);
}

// Has one overload for each kind of command; std::visit does not compile if a kind is left without
// one.
struct InWords {
  std::string operator()(const Authenticate& command) const {
    return fmt::format("authenticate {} {}", command.UUID, command.Token);
  }
  std::string operator()(const Connect& command) const { return "connect " + textOf(command.Target); }
  std::string operator()(const Packet& command) const {
    return fmt::format("packet {}/{} {} of {} {} {}", command.AssocID, command.PktID, command.FragID,
                       command.FragTotal, textOf(command.Address), command.Data);
  }
  std::string operator()(const Dissociate& command) const {
    return fmt::format("dissociate {}", command.AssocID);
  }
  std::string operator()(const Heartbeat&) const { return "heartbeat"; }
};

// Reads the command while its bytes arrive one by one, and expects what follows to be left alone.
std::string read(const std::string& bytes) {
  // Starts with no bytes at all. A prefix that is too short yields success without a command, and
  // the loop goes on.
  for (std::size_t size = 0; size <= bytes.size(); ++size) {
    const auto command = ReadCommand(std::string_view(bytes).substr(0, size), largest);
    if (!command) return command.error().Text;
    if (!*command) continue;
    // The first prefix that yields a command must be used up entirely. A smaller Size would mean
    // that the command could have been read earlier.
    if ((*command)->Size != size) return "reads more than it needs";
    return std::visit(InWords(), (*command)->Command);
  }
  return "incomplete";
}

TEST(Wire, CommandsAreReadOnceTheyHaveArrived) {
  const std::string uuid = "0123456789abcdef";
  const std::string token = "a token is thirty-two bytes long";
  // The `s` suffix keeps the zero bytes, at which a plain literal would be cut off.
  EXPECT_EQ(read("\5\0"s + uuid + token), "authenticate " + uuid + " " + token);
  // The literal is split after \x09 because the "a" that follows is a hexadecimal digit and would
  // join the escape. The port is 0x01bb, or 443.
  EXPECT_EQ(read("\5\1\0\x09"s
                 "a.example\1\xbb"s),
            "connect a.example:443");
  EXPECT_EQ(read("\5\1\1\xc0\0\2\1\0\x50"s), "connect 192.0.2.1:80");
  EXPECT_EQ(read("\5\1\2"s + std::string(15, '\0') + "\1\0\x50"s), "connect ::1:80");
  EXPECT_EQ(read("\5\1\xff"s), "connect none");
  // After version and command come the association 0x0102, or 258, packet 3, a total of 1
  // fragment, fragment 0, and the length 5. The address and the data follow.
  EXPECT_EQ(read("\5\2\1\2\0\3\1\0\0\5\1\xc0\0\2\1\0\x35hello"s), "packet 258/3 0 of 1 192.0.2.1:53 hello");
  // A later fragment carries no address, and its length of 0 makes it complete without data.
  EXPECT_EQ(read("\5\2\1\2\0\3\2\1\0\0\xff"s), "packet 258/3 1 of 2 none ");
  EXPECT_EQ(read("\5\3\0\7"s), "dissociate 7");
  EXPECT_EQ(read("\5\4"s), "heartbeat");
  // The IPv4 address has only one of its four bytes, so more input is awaited and no error is
  // given.
  EXPECT_EQ(read("\5\1\1\xc0"s), "incomplete");
}

TEST(Wire, MalformedCommandsAreRefused) {
  EXPECT_EQ(read("\4\0"s), "tuic: invalid protocol version: got 0x04, want 0x05");
  EXPECT_EQ(read("\5\7"s), "tuic: unknown command 0x07");
  EXPECT_EQ(read("\5\1\7"s), "tuic: invalid address format: unknown type 0x07");
  // A name of length 0 is refused as soon as its length is read.
  EXPECT_EQ(read("\5\1\0\0"s), "tuic: invalid address format");
  EXPECT_TRUE(ReadCommand("\5\1\7"s, largest).error().Is(BadTarget));
  // The length 0x05dd is 1501, one more than `largest`. It is refused from the header, before an
  // address or data has arrived.
  EXPECT_TRUE(ReadCommand("\5\2\0\0\0\0\1\0\5\xdd"s, largest).error().Is(BadPacket)) << "1,501 bytes";
}

TEST(Wire, PacketsAreWrittenAsTheyAreRead) {
  // Fields that are not set give fragment 0 of 1, and the missing address becomes 0xff.
  EXPECT_EQ(WritePacket({.AssocID = 0x0102, .PktID = 3, .Data = "hello"}),
            "\5\2\1\2\0\3\1\0\0\5\xff"s
            "hello"s);
  // 255 is the longest name that the single length byte can express.
  for (const Address& source : {Address{.Name = std::string(255, 'a'), .Port = 53},
                                Address{.Ip = net::Ip::Parse("192.0.2.1").Take(), .Port = 53},
                                Address{.Ip = net::Ip::Parse("2001:db8::1").Take(), .Port = 53}}) {
    const Packet packet{.AssocID = 1, .PktID = 2, .FragTotal = 3, .Address = source, .Data = "hello"};
    EXPECT_EQ(read(WritePacket(packet)), InWords()(packet));
  }
}

}  // namespace
}  // namespace servers::tuic
