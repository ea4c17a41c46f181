#include "outbounds/trials/service.h"

#include <filesystem>
#include <future>

#include <gmock/gmock.h>

#include "net/certificates.h"
#include "support/small_server.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "support/trusted_certificate.h"

namespace outbounds {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// A SOCKS5 proxy that asks for no login and is given IPv4 addresses as text.
void socks(test::Peer& peer) {
  // The greeting is a version, a count of one and a single method. The answer chooses method 0, no
  // login.
  peer.Read(3);
  peer.Write({"\x05\x00", 2});
  // Version, command, a reserved byte, the address type and, as the address comes as text, its
  // length. That length is head[4], and the port follows the text in two bytes.
  const std::string head = peer.Read(5);
  if (head.size() < 5) return;  // only a test over TCP
  const std::string host = peer.Read(static_cast<std::size_t>(head[4]));
  const std::string port = peer.Read(2);
  // The length is given because the answer contains zero bytes, at the first of which a plain C
  // string would end.
  peer.Write({"\x05\x00\x00\x01\x00\x00\x00\x00\x00\x00", 10});
  // The port arrives with its high byte first. The masks undo the sign that a char may have: the
  // bytes 0x01 and 0xBB give 256 + 187 = 443, where a negative second byte would spoil the sum.
  peer.RelayTo(host, static_cast<std::uint16_t>((port[0] & 0xff) << 8 | (port[1] & 0xff)));
}

// The order of the fields matters. The site needs the certificate, the core needs the folder, and
// tests is built last from the environment, the proxy and the port of the site. They are destroyed
// in reverse, so the servers outlive the service that uses them.
class OutboundTestsTest : public testing::Test {
 protected:
  std::vector<TestOutboundResult> run(const std::vector<std::string>& outbounds, const std::string& mode,
                                      const std::string& others = "") {
    // A request refused as a whole has no value, and value() then throws and fails the test.
    // Errors of single outbounds arrive inside the results.
    return tests
        .TestOutbounds({}, fmt::format("[{}]", fmt::join(outbounds, ",")),
                       {.Mode = mode, .Url = url("/page"), .AllOutbounds = others})
        .value();
  }

  // Gives one text for each result, in their order, so that a whole batch can be compared at once.
  std::vector<std::string> errors(const std::vector<std::string>& outbounds, const std::string& mode,
                                  const std::string& others = "") {
    std::vector<std::string> texts;
    for (const TestOutboundResult& result : run(outbounds, mode, others))
      texts.push_back(result.Success ? "works" : result.Error);
    return texts;
  }

  std::string url(const std::string& path) {
    return fmt::format("https://127.0.0.1:{}{}", site.Port(), path);
  }

  // Returns an outbound that works.
  std::string good(const std::string& tag, const std::string& more = "") {
    // The text in more comes after the settings, as a further member of the outbound, and must
    // start with a comma.
    return fmt::format(
        R"({{"protocol": "socks", "tag": "{}", "settings": {{"servers": [{{"address": "127.0.0.1", "port": {}}}]}}{}}})",
        tag, proxy.Port(), more);
  }

  const net::KeyPair certificate = net::SelfSigned({"127.0.0.1"}).value();
  const test::TrustedCertificate trusted{certificate};
  // Atomic because the site counts in its own thread while the test reads.
  std::atomic<int> pages = 0;
  test::SmallServer site{[this](test::Peer& peer) {
                           while (const auto request = peer.ReadRequest()) {
                             // Requests for the trace stay out of the count. Any other path is
                             // counted, so a redirect that was followed to /else would show up in
                             // pages.
                             const bool isTrace = request->starts_with("GET /trace ");
                             pages += !isTrace;
                             if (isTrace) peer.Write(test::HttpAnswer("ip=1.2.3.4\nloc=DE\nwarp=off\n"));
                             else peer.Write(test::HttpAnswer("", "302 Found", "Location: /else\r\n"));
                           }
                         },
                         certificate};
  test::SmallServer proxy{socks};
  const test::TemporaryFolder folder;
  // Placed in the folder that TOLVI_BIN_FOLDER names below, so that the service starts this core.
  test::StandinCore core{folder / "bin"};
  const Environment environment{{{"TOLVI_BIN_FOLDER", folder / "bin"}, {"TOLVI_LOG_FOLDER", folder / "log"}}};
  // The port for AmneziaWG is that of the same SOCKS proxy, so such an outbound can work here
  // without a tunnel.
  OutboundTests tests{{environment, {.AmneziaWGEgressPort = [this] { return proxy.Port(); }}}, url("/trace")};
};

TEST_F(OutboundTestsTest, ACoreFetchesThePageThroughEachOutbound) {
  const auto results = run({good("a"), good("b")}, "http");
  for (const TestOutboundResult& result : results) {
    EXPECT_EQ(result.Error, "");
    EXPECT_TRUE(result.Success);
    // The redirect itself is the result. It is not followed.
    EXPECT_EQ(result.HTTPStatus, 302);
    EXPECT_TRUE(result.ConnectMs && result.TLSMs && result.TTFBMs && result.Delay);
    ASSERT_TRUE(result.Egress);
    EXPECT_EQ(ToJson(*result.Egress).Text, R"({"ipv4":"1.2.3.4","country":"DE","warp":"off"})");
  }
  // Each of the two outbounds asks for the page twice, 2 x 2 = 4. Together with the four
  // connections checked next, this shows that the second request reuses the connection of the
  // first.
  EXPECT_EQ(pages, 4);
  EXPECT_EQ(site.Connections(), 4);  // for each outbound one for the page, and one for the trace
  EXPECT_THAT(core.Running(), IsEmpty());

  const TestOutboundResult real = tests.TestOutbound({}, good("a"), {.Mode = "real", .Url = url("/page")});
  EXPECT_EQ(real.Mode, "real");
  // In the mode "real" the delay is the time to the first byte. The page is asked for once, which
  // takes the count from 4 to 5, and no trace is fetched.
  EXPECT_EQ(real.Delay, real.TTFBMs);
  EXPECT_FALSE(real.Egress);
  EXPECT_EQ(pages, 5);
}

TEST_F(OutboundTestsTest, OneBadOutboundSpoilsNoOther) {
  // A server list without entries makes the core exit at its start. The outbounds beside it must
  // still get results of their own, in their old places.
  const std::string bad = R"({"protocol": "vless", "tag": "bad", "settings": {"vnext": []}})";
  EXPECT_THAT(errors({good("a"), bad, good("c")}, "http"),
              ElementsAre("works", StartsWith("Xray process exited: "), "works"));
  EXPECT_THAT(core.Running(), IsEmpty());
}

TEST_F(OutboundTestsTest, TellsWhatCantBeTested) {
  // Each entry fails at another check, apart from the first "a". Of two equal tags the first is
  // tested and the later one refused. "Loopback" and the mode "HTTP" show that case doesn't
  // matter.
  const std::vector<std::string> outbounds = {"5",
                                              good(""),
                                              good("blocked"),
                                              R"({"protocol": "Loopback", "tag": "l"})",
                                              R"({"protocol": "freedom", "tag": "f"})",
                                              good("a"),
                                              good("a")};
  EXPECT_THAT(
      errors(outbounds, "HTTP"),
      ElementsAre("Invalid outbound JSON", "Outbound has no tag",
                  "Blocked/blackhole outbound cannot be tested", "Loopback outbound cannot be tested",
                  "Direct/DNS outbound cannot be tested", "works", "Duplicate outbound tag in batch: a"));
  const auto mixed = run({good("a"), good("b", R"(, "streamSettings": {"network": "kcp"})")}, "tcp");
  EXPECT_EQ(mixed.at(0).Mode, "tcp");
  EXPECT_TRUE(mixed.at(0).Success);
  // KCP runs over UDP, so a TCP connection would tell nothing about it. This one is tested over
  // HTTP although "tcp" was asked for, and its result says so.
  EXPECT_EQ(mixed.at(1).Mode, "http");
  EXPECT_THAT(errors({good("a")}, "http", "{}"), ElementsAre(StartsWith("Invalid allOutbounds JSON")));
  EXPECT_THAT(tests.TestOutbound({}, "{", {}).Error, StartsWith("Invalid outbound JSON: "));

  std::string many = "[1";
  // One element is there already, so 50 more make 51, one above the limit.
  for (int i = 0; i < 50; ++i) many += ",1";
  EXPECT_EQ(tests.TestOutbounds({}, many + "]", {}).error().Text,
            "too many outbounds in one request (max 50)");
  std::filesystem::remove_all(folder / "bin");
  EXPECT_THAT(errors({good("a")}, "http"), ElementsAre(StartsWith("Failed to start test xray instance: ")));
}

TEST_F(OutboundTestsTest, TestsWhatWasSentWhateverIsStoredUnderItsTag) {
  const std::string bad = R"({"protocol": "vless", "tag": "a", "settings": {"vnext": []}})";
  const std::string unneeded = R"({"protocol": "vless", "tag": "b", "settings": {"vnext": []}})";
  // The stored list has a broken outbound with the same tag and another broken one that nothing
  // refers to. Either would stop the core if it reached the configuration.
  EXPECT_THAT(errors({good("a")}, "http", fmt::format("[{},{}]", bad, unneeded)), ElementsAre("works"));
  EXPECT_THAT(errors({bad}, "http", fmt::format("[{}]", good("a"))),
              ElementsAre(StartsWith("Xray process exited: ")));
}

TEST_F(OutboundTestsTest, AmneziaWGLeadsThroughThePanelsServer) {
  // The outbound names no server and the mode is "tcp", yet it works, because the traffic goes to
  // the port from AmneziaWGEgressPort.
  EXPECT_THAT(errors({R"({"protocol": "AmneziaWG", "tag": "a"})"}, "tcp", R"([{"protocol": "amneziawg"}])"),
              ElementsAre("works"));
}

// A site that never answers, and a test that waits for it.
class WaitingTestTest : public OutboundTestsTest {
 protected:
  // Returns once the page has been asked for and the core has reported its start, so the tests act
  // on a request that is surely under way. A failed ASSERT only leaves this function, which is why
  // callers wrap it in ASSERT_NO_FATAL_FAILURE.
  void start() {
    waiting = std::async(std::launch::async, [this] {
      const std::string page = fmt::format("http://127.0.0.1:{}/", silent.Port());
      return tests.TestOutbound(caller, good("a"), {.Url = page});
    });
    ASSERT_EQ(asked.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    core.WaitFor("started");
  }

  std::promise<void> asked;
  test::SmallServer silent{[this](test::Peer& peer) {
    peer.ReadRequest();
    // A promise can be set once, so the site must not be asked a second time. The read that
    // follows holds the connection open without an answer.
    asked.set_value();
    peer.Read(1);
  }};
  const Context caller = Context().WithCancel();
  // Declared last and so destroyed first. The future of std::async waits for its task in its
  // destructor, and the task still uses the context and the server above.
  std::future<TestOutboundResult> waiting;
};

TEST_F(WaitingTestTest, OnlyOneCoreRunsAtATimeAndItEndsWithItsCaller) {
  ASSERT_NO_FATAL_FAILURE(start());
  EXPECT_EQ(core.Running().size(), 1);
  // The missing tag is reported even while another test runs, so the outbounds are checked before
  // the core is found to be taken.
  EXPECT_THAT(errors({good("b"), good("")}, "http"),
              ElementsAre("Another outbound test is already running, please wait", "Outbound has no tag"));
  caller.Cancel();
  EXPECT_FALSE(waiting.get().Success);
  EXPECT_THAT(core.Running(), IsEmpty());
  // Works again, so the cancelled test has given up its place.
  EXPECT_THAT(errors({good("b")}, "http"), ElementsAre("works"));
}

TEST_F(WaitingTestTest, TellsThatTheCoreCrashed) {
  ASSERT_NO_FATAL_FAILURE(start());
  core.Crash();
  EXPECT_EQ(waiting.get().Error, "Xray process exited: panic: told to crash");
  // A report would push out one of the real core.
  EXPECT_TRUE(std::filesystem::is_empty(folder / "log"));
}

TEST(EgressTraceTest, JoinsTheAnswersOfBothFamilies) {
  TestEgressResult result;
  ApplyEgressTrace(result, "");
  EXPECT_EQ(result, TestEgressResult());
  // Carriage returns, blanks around the equals sign, a line without one and a missing last line
  // break must all be accepted.
  ApplyEgressTrace(result, "fl=1\r\nip = 2001:db8::1 \nno line\nloc=DE\nwarp=off");
  // An IPv4 address mapped into IPv6 counts as IPv4, so it fills the empty field and leaves
  // 2001:db8::1 alone. The country of the first answer stays DE, while "on" replaces "off" for
  // warp.
  ApplyEgressTrace(result, "ip=::ffff:192.0.2.1\nloc=FR\nwarp=on\n");
  EXPECT_EQ(result, (TestEgressResult{"192.0.2.1", "2001:db8::1", "DE", "on"}));
}

}  // namespace
}  // namespace outbounds
