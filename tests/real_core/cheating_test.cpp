// Clients who speak the protocols themselves, in ways that no app does. None of them gets more than he has
// paid for, and four others lose nothing, one of them behind the same address.
#include <arpa/inet.h>
#include <openssl/evp.h>
#include <sys/socket.h>

#include "base/encoding/encoding.h"
#include "base/encoding/uuid.h"
#include "base/files/files.h"
#include "core/program/executable.h"
#include "real_core/real_core_fixture.h"
#include "support/ports.h"

namespace {

using namespace std::chrono_literals;

// Four clients, each limited to one address, keep slow downloads running from loopback addresses
// of their own while others misbehave, and at the end all four must still be alive. One test puts
// made-up log lines into the names of sites, over Trojan by hand and over Hysteria through a
// second core. The other holds a VLESS connection open without a stream until its owner has been
// disabled. The hand-written bytes come from this address, which is ben's too, so whatever is done
// against the address as a whole would show in his download.
constexpr const char* sameAddress = "127.0.0.2";

// Two bytes, the higher first, as ports and lengths travel in these protocols: 80 becomes 0 and
// 80, 300 becomes 1 and 44. Bits above the lowest sixteen are dropped.
std::string bigEndian(std::size_t number) {
  return {static_cast<char>(number >> 8), static_cast<char>(number)};
}

// The length takes a single byte, so the text may have 255 bytes at most. "localhost" gets a 9 in
// front.
std::string withLength(std::string_view text) { return static_cast<char>(text.size()) + std::string(text); }

// A connection to an inbound, on which the test writes every byte.
class RawConnection {
 public:
  RawConnection(const json::object& inbound, const char* from)
      : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    // The port stays zero for the bind, so the system picks one, and only the source address is
    // fixed. The same structure is then filled again with the target.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    ::inet_pton(AF_INET, from, &address.sin_addr);
    ::bind(socket_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
    ::inet_pton(AF_INET, "127.0.0.1", &address.sin_addr);
    address.sin_port = htons(static_cast<std::uint16_t>(inbound.at("port").as_int64()));
    EXPECT_EQ(::connect(socket_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }

  void Send(const std::string& bytes) const {
    ::send(socket_.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
  }

  // Whether the core closes it within this time. Reads what comes meanwhile.
  bool EndsWithin(std::chrono::seconds time) const {
    // The time holds for each read and begins anew when data has come. It has to be above zero,
    // since a zero timeout lets the read wait forever.
    const timeval patience{time.count(), 0};
    ::setsockopt(socket_.Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    char buffer[4096];
    for (;;) {
      const ssize_t got = ::recv(socket_.Get(), buffer, sizeof buffer, 0);
      // A reset counts as an end like an orderly close. A read that merely ran out of time fails
      // with another error and gives false, so the connection is still open.
      if (got <= 0) return got == 0 || errno == ECONNRESET;
    }
  }

 private:
  const Descriptor socket_;
};

class CheatingTest : public test::RealCoreTest {
 protected:
  void SetUp() override {
    test::RealCoreTest::SetUp();
    // A skip in the base class leaves only that function, so without this check the set-up would
    // go on without what it needs.
    if (IsSkipped()) return;
    trojan_ = AddInbound("trojan");
    hysteria_ = AddInbound("hysteria");
    // He is the neighbour who shares the address with the raw connections. The other three have
    // addresses on which nobody else appears.
    serve("ben", AddInbound("vless", Reality()), sameAddress);
    serve("cem", trojan_, "127.0.0.3");
    serve("dan", AddInbound("vmess"), "127.0.0.4");
    serve("eda", hysteria_, "127.0.0.5");
  }

  void ExpectNobodyLost() {
    for (const auto& [name, download] : downloads_) EXPECT_TRUE(download.IsAlive()) << name;
  }

  // Kept for the tests, which add their own clients to the very inbounds that cem and eda use.
  json::object trojan_;
  json::object hysteria_;

 private:
  void serve(const std::string& name, const json::object& inbound, const char* from) {
    // With a limit of one, a second address under his name in the log would be enough to make him
    // look like somebody who shares his access.
    json::object outbound = AddClient(inbound, name, {{"limitIp", 1}});
    outbound["sendThrough"] = from;
    downloads_.emplace(name, apps_.emplace_back(std::move(outbound)).StartDownload());
  }

  // A list, so that no app moves when the next is added. The downloads are declared after it and
  // therefore end before their apps do.
  std::list<test::ClientApp> apps_;
  std::map<std::string, test::SlowDownload> downloads_;
};

// The core writes the names of sites into its log, over Trojan also those that it refuses.
TEST_P(CheatingTest, WhoWritesLinesOfTheLogIntoTheNamesOfSitesSpeaksForNobodyElse) {
  const std::string password(FindText(AddClient(trojan_, "ann").at("settings"), "password"));
  json::object overHysteria = AddClient(hysteria_, "eve");
  std::string sites = "x";
  // Each line claims that cem or eda has just come from an address that isn't his. Without tag and
  // name a line has 86 characters including both line breaks, and the names have 3 of them, so 1 +
  // 2 * 86 = 173 leaves 82 for the two tags before the length byte is full.
  for (const auto& [name, tag] : std::map<std::string, std::string_view>{{"cem", FindText(trojan_, "tag")},
                                                                         {"eda", FindText(hysteria_, "tag")}})
    sites += fmt::format(
        "\n2026/01/02 15:04:05.279923 from 127.0.0.9:1 accepted tcp:a:1 [{} >> direct] email: {}\n", tag,
        name);
  unsigned char digest[EVP_MAX_MD_SIZE];
  std::size_t size = 0;
  ASSERT_TRUE(EVP_Q_digest(nullptr, "SHA224", nullptr, password.data(), password.size(), digest, &size));
  // Trojan knows a client by the SHA224 of his password in hexadecimal digits, so 28 bytes become
  // 56 characters, closed by a line break.
  const std::string login = HexEncode({reinterpret_cast<char*>(digest), size}) + "\r\n";

  const std::int64_t port = test::FreePort();
  // Whatever reaches the port of this core goes on to the made-up site through eve's outbound, so
  // the test needn't speak Hysteria itself.
  const test::OtherCore sly(
      {{"inbounds",
        json::array{json::object{{"listen", "127.0.0.1"},
                                 {"port", port},
                                 {"protocol", "tunnel"},
                                 {"settings", {{"rewriteAddress", sites}, {"rewritePort", 80}}}}}},
       {"outbounds", json::array{overHysteria}}});
  for (int second = 0; second < 5; ++second) {
    // After the login come the command to connect, the mark of a domain name, the name with its
    // length, and the port.
    RawConnection(trojan_, sameAddress).Send(login + "\1\3" + withLength(sites) + bigEndian(80) + "\r\n");
    RawConnection({{"port", port}}, "127.0.0.1").Send("hello");
    ExpectNobodyLost();
    std::this_thread::sleep_for(1s);  // the limits are applied every second
  }
  // The downloads alone wouldn't tell of a measure that came too late or missed, so the log of the
  // limits must be empty as well.
  EXPECT_EQ(ReadFile(core::GetIPLimitLogPath(Panel().Environment)).value_or(""), "");
}

TEST_P(CheatingTest, WhoFirstUsesAConnectionAfterHisEndIsCutOffAtOnce) {
  const json::object inbound = AddInbound("vless");
  const json::object outbound = AddClient(inbound, "ann");
  // The protocol carries the id as 16 raw bytes, not as the text that the settings hold.
  const std::string id = ParseUuid(FindText(outbound.at("settings"), "id")).value();
  const RawConnection early(inbound, sameAddress);
  // The lengths of the strings are given because a zero byte would otherwise end them.
  early.Send(std::string(1, '\0') + id +
             std::string("\0\3", 2));  // for many streams, of which there is none yet
  EXPECT_FALSE(early.EndsWithin(1s));
  Do("/clients/bulkDisable", {{"emails", json::array{"ann"}}});
  Reconcile();
  EXPECT_FALSE(early.EndsWithin(1s)) << "nobody can tell whose it is";
  // The frame that opens the first stream. It has 2 + 3 + 2 + 1 + 10 = 18 bytes, and this length
  // goes in front of it as 0 and 18.
  const std::string site =
      bigEndian(1) + std::string("\1\0\1", 3) + bigEndian(9) + "\2" + withLength("localhost");
  early.Send(bigEndian(site.size()) + site);
  // Only now does the connection show itself as ann's, long after the reconciling that dealt with
  // her, so it has to be ended on its own account.
  EXPECT_TRUE(early.EndsWithin(10s));
  ExpectNobodyLost();
}

TEST_WITH_REAL_CORE(CheatingTest);

}  // namespace
