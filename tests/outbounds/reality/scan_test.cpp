#include "outbounds/reality/scan.h"

#include <thread>

#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>

#include "base/files/files.h"
#include "base/text/text.h"
#include "net/certificates.h"
#include "support/own_network.h"
#include "support/ports.h"
#include "support/store_fixture.h"
#include "support/temporary_folder.h"
#include "support/trusted_certificate.h"

namespace outbounds {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* publicAddress = "203.0.113.5";

// nginx with one site for each defect.
class Sites {
 public:
  explicit Sites(const std::string& address) : address_(address) {
    write("certificate", certificate_);
    write("stranger", net::SelfSigned({"stranger.example"}).value());
    const std::string config =
        "daemon off; pid " + folder_ / "pid" + "; error_log " + folder_ / "errors" + ";\n" +
        "events {}\nhttp {\nssl_protocols TLSv1.2 TLSv1.3;\n" +
        "log_format sender '$proxy_protocol_addr:$proxy_protocol_port'; access_log " + folder_ / "senders" +
        " sender;\n" + "client_body_temp_path " + folder_ / "a" + "; proxy_temp_path " + folder_ / "b" +
        "; fastcgi_temp_path " + folder_ / "c" + "; uwsgi_temp_path " + folder_ / "d" + "; scgi_temp_path " +
        folder_ / "e" + ";\n" + site(443, "http2") + site(Old, "http2", "ssl_protocols TLSv1.2;") +
        site(Http1, "") + site(Curve, "http2", "ssl_ecdh_curve secp384r1;") +
        site(Behind, "http2 proxy_protocol") + site(Stranger, "http2", "", "stranger") + "}\n";
    EXPECT_TRUE(WriteFile(folder_ / "nginx.conf", config));
    start({"setpriv", "--pdeathsig", "TERM", "/usr/sbin/nginx", "-c", folder_ / "nginx.conf", "-e",
           folder_ / "errors"});
    const Context patience = Context().WithTimeout(std::chrono::seconds(30));
    while (!net::Dial(patience, address, Stranger, net::Reach::Private))
      if (!patience.Sleep(std::chrono::milliseconds(20))) throw std::runtime_error("nginx doesn't listen");
  }

  ~Sites() {
    kill(nginx_, SIGTERM);
    waitpid(nginx_, nullptr, 0);
  }

  RealityScanResult Scan(std::uint16_t port, const std::string& name = "good.example",
                         int version = 0) const {
    return ScanRealityTarget({}, {.Address = fmt::format("{}:{}", address_, port),
                                  .ServerName = name,
                                  .ProxyProtocol = version,
                                  .Reach = net::Reach::Private})
        .value();
  }

  static constexpr std::uint16_t Old = 1001, Http1 = 1002, Curve = 1003, Behind = 1004, Stranger = 1005;

 private:
  // In the network of this thread, which a ChildProcess would not be.
  void start(std::vector<std::string> words) {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    EXPECT_EQ(posix_spawnp(&nginx_, arguments[0], nullptr, nullptr, arguments.data(), environ), 0);
  }

  void write(const std::string& name, const net::KeyPair& pair) {
    EXPECT_TRUE(WriteFile(folder_ / name + ".pem", pair.CertificatePem));
    EXPECT_TRUE(WriteFile(folder_ / name + ".key", pair.KeyPem));
  }

  std::string site(int port, const std::string& with, const std::string& more = "",
                   const std::string& certificate = "certificate") const {
    const std::string path = folder_ / certificate;
    return fmt::format(
        "server {{ listen {}:{} ssl {}; ssl_certificate {}.pem; ssl_certificate_key {}.key; {} }}\n",
        address_, port, with, path, path, more);
  }

  const std::string address_;
  const test::TemporaryFolder folder_;
  const net::KeyPair certificate_ = net::SelfSigned({"good.example", "also.example"}).value();
  const test::TrustedCertificate trusted_{certificate_};
  pid_t nginx_ = 0;
};

// Runs the test where ports below 1024 are free and an address counts as public.
void inOwnNetwork(const std::function<void()>& test) {
  bool entered = false;
  std::thread([&] {
    entered = test::EnterOwnNetwork(publicAddress);
    if (entered) test();
  }).join();
  if (!entered) GTEST_SKIP() << "needs the right to make a network";
}

TEST(RealityScanTest, NamesTheDefectOfASite) {
  inOwnNetwork([] {
    const Sites sites("127.0.0.1");
    const RealityScanResult good = sites.Scan(443);
    EXPECT_EQ(good.Reason, "");
    EXPECT_TRUE(good.Feasible && good.CertChainValid && good.PrivateTarget);
    EXPECT_EQ(good.Target, "127.0.0.1:443");
    EXPECT_EQ(good.Host, "good.example");
    EXPECT_EQ(good.CurveID, "X25519");
    EXPECT_EQ(good.CertSubject, "good.example");
    EXPECT_THAT(good.ServerNames, ElementsAre("good.example", "also.example"));
    EXPECT_TRUE(good.NotAfter.ends_with('Z'));

    EXPECT_EQ(sites.Scan(Sites::Old).Reason, "server does not negotiate TLS 1.3");
    EXPECT_EQ(sites.Scan(Sites::Old).TLSVersion, "1.2");
    EXPECT_EQ(sites.Scan(Sites::Http1).Reason, "server does not negotiate HTTP/2 (h2)");
    EXPECT_EQ(sites.Scan(Sites::Curve).Reason, "server did not use X25519 key exchange");
    EXPECT_THAT(sites.Scan(Sites::Stranger, "stranger.example").Reason,
                StartsWith("certificate not trusted: "));
    const RealityScanResult other = sites.Scan(443, "other.example");
    EXPECT_TRUE(other.CertChainValid && !other.CertValid && !other.Feasible);
    EXPECT_THAT(other.Reason, StartsWith("certificate not trusted: "));

    for (const int version : {1, 2}) EXPECT_TRUE(sites.Scan(Sites::Behind, "good.example", version).Feasible);
    EXPECT_THAT(sites.Scan(Sites::Behind).Reason, StartsWith("TLS handshake failed: "));
    EXPECT_THAT(sites.Scan(9).Reason, StartsWith("connection failed: "));

    const auto guarded = ScanRealityTarget({}, {.Address = "127.0.0.1"}).value();
    EXPECT_TRUE(guarded.PrivateTarget);
    EXPECT_THAT(guarded.Reason, StartsWith("connection failed: blocked private"));
  });
}

TEST(RealityScanTest, RefusesWhatIsNoTarget) {
  const auto refusal = [](const std::string& address, const std::string& name = "") {
    return ScanRealityTarget({}, {.Address = address, .ServerName = name}).error().Text;
  };
  EXPECT_EQ(refusal(" "), "target is required\n");
  EXPECT_THAT(refusal("a b"), StartsWith("invalid target host: "));
  for (const char* address : {"example.org:0", "example.org:70000", "example.org:", "[::1]:x"})
    EXPECT_EQ(refusal(address), "invalid target port\n") << address;
  EXPECT_THAT(refusal("example.org", "a/b"), StartsWith("invalid SNI: "));
}

class RealityBatchTest : public test::StoreTest {};

TEST_P(RealityBatchTest, ScansListsAndRangesAndPutsTheBestFirst) {
  store::Settings settings(Database(), Writer(), Codec(), Environment());
  inOwnNetwork([&] {
    const Sites sites(publicAddress);
    const auto scan = [&](const std::string& targets) {
      std::vector<std::string> found;
      for (const RealityScanResult& result : ScanRealityTargets({}, RealityTargets(settings, targets)))
        found.push_back(result.Target + (result.Feasible ? "" : ": " + result.Reason));
      return found;
    };
    // The range holds the same site, and neighbours without one.
    EXPECT_THAT(scan("10.0.0.1, 203.0.113.5:1001, 203.0.113.6/30, 203.0.113.5, 1.2.3/8"),
                ElementsAre("good.example:443",
                            "10.0.0.1:443: connection failed: blocked private/internal address 10.0.0.1",
                            "1.2.3/8: invalid CIDR: invalid CIDR address: 1.2.3/8",
                            "good.example:1001: server does not negotiate TLS 1.3"));

    ASSERT_TRUE(settings.SetString("realityScanCandidates", " , 203.0.113.5:443"));
    EXPECT_THAT(scan(" "), ElementsAre("good.example:443"));
  });
}

TEST_ON_BOTH_ENGINES(RealityBatchTest);

}  // namespace
}  // namespace outbounds
