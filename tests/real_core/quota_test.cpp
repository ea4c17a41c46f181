// A client's quota, from its first byte to its renewal.
#include <csignal>
#include <future>

#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

constexpr std::int64_t megabyte = 1 << 20;

// An endless download over TLS 1.3, which the core would splice under the Vision flow.
class TlsDownload {
 public:
  TlsDownload(const test::ClientApp& app, const net::KeyPair& certificate)
      : server_([this](test::Peer& peer) { serve(peer); }, certificate),
        request_(std::async(std::launch::async, [this, &app] {
          (void)net::HttpClient().Send(life_, {.Url = fmt::format("https://192.0.2.1:{}/", server_.Port()),
                                               .Proxy = fmt::format("socks5://127.0.0.1:{}", app.SocksPort()),
                                               .AllowPrivate = true,
                                               .Tls = {.Check = net::TlsOptions::SkipVerify},
                                               .Time = 0s,
                                               .StallTime = 0s});
        })) {}
  ~TlsDownload() { life_.Cancel(); }

  void Send(std::int64_t bytes) { unsent_ += bytes; }
  bool HasEndedWithin(std::chrono::seconds time) {
    return request_.wait_for(time) == std::future_status::ready;
  }

 private:
  void serve(test::Peer& peer) {
    const std::string piece(16 << 10, 'x');
    peer.ReadRequest();
    peer.Write("HTTP/1.1 200 OK\r\nContent-Length: 16000000\r\n\r\n");
    while (life_.Sleep(2ms))
      if (unsent_ > 0) {
        peer.Write(piece);
        unsent_ -= std::ssize(piece);
      }
  }

  const Context life_ = Context().WithCancel();
  std::atomic<std::int64_t> unsent_ = 0;
  const test::SmallServer server_;
  std::future<void> request_;
};

class QuotaTest : public test::RealCoreTest {
 protected:
  wiring::Wings& wings() { return Panel().Panel->Wings; }
  void runJob() { wings().Traffic.CoreTraffic.Run(); }

  ClientTraffic row(const std::string& email) {
    return db::First<ClientTraffic>(wings().Storage.Database, "WHERE email = ?", email).value();
  }

  void killCore() {
    for (const auto& process : std::filesystem::directory_iterator("/proc")) {
      std::error_code unreadable;
      if (std::filesystem::read_symlink(process.path() / "exe", unreadable).parent_path() == BinFolder())
        kill(std::stoi(process.path().filename()), SIGKILL);
    }
  }

  // Runs the job until the client's traffic row meets the condition, for at most 20 s.
  bool becomes(const std::function<bool(const ClientTraffic&)>& condition, const std::string& email = "ann") {
    for (const Context patience = Context().WithTimeout(20s); patience.Sleep(100ms);) {
      runJob();
      if (condition(row(email))) return true;
    }
    return false;
  }
};

TEST_P(QuotaTest, UsageRisesDuringAVisionDownloadUntilTheClientIsCutOffAndRenewed) {
  const test::ClientApp ann(AddClient(AddInbound("vless", Tls()), "ann",
                                      {{"flow", "xtls-rprx-vision"},
                                       {"totalGB", 3 * megabyte},
                                       {"expiryTime", SystemClock() + 86'400'000},
                                       {"reset", 30}}));
  TlsDownload download(ann, Certificate());
  download.Send(2 * megabyte);
  ASSERT_TRUE(becomes([](const ClientTraffic& row) { return row.Down >= 2 * megabyte; }));
  EXPECT_FALSE(download.HasEndedWithin(0s));

  download.Send(megabyte);
  ASSERT_TRUE(becomes([](const ClientTraffic& row) { return !row.Enable; }));
  EXPECT_TRUE(download.HasEndedWithin(20s));
  EXPECT_TRUE(ann.IsLockedOut());

  Reconcile();
  const auto process = CoreProcess();
  Do("/clients/bulkAdjust", {{"emails", json::array{"ann"}}, {"addDays", -2}});
  ASSERT_TRUE(becomes([](const ClientTraffic& row) { return row.Enable && row.ResetCount == 1; }));
  EXPECT_TRUE(ann.Download(megabyte));
  EXPECT_TRUE(becomes([](const ClientTraffic& row) { return row.Down / megabyte == 1; }));
  EXPECT_EQ(CoreProcess(), process) << "a renewal disturbs nobody";
}

TEST_P(QuotaTest, EachProtocolIsCountedCutOffKeptOutAndRenewed) {
  const struct {
    std::string Email;
    const char* Protocol;
    json::object Settings = {};
  } kinds[] = {{"vmess", "vmess"},        {"trojan", "trojan"},
               {"ss2022", "shadowsocks"}, {"ss", "shadowsocks", {{"method", "aes-256-gcm"}}},
               {"hysteria", "hysteria"},  {"wireguard", "wireguard"}};
  std::map<std::string, json::object> outbounds;
  json::array emails;
  for (const auto& [email, protocol, settings] : kinds) {
    SCOPED_TRACE(email);
    emails.emplace_back(email);
    const json::object inbound = AddInbound(protocol, {}, settings);
    outbounds[email] =
        AddClient(inbound, email, {{"totalGB", 2 * megabyte}, {"expiryTime", -86'400'000}, {"reset", 30}});
    runJob();
    EXPECT_LT(row(email).ExpiryTime, 0);

    const test::ClientApp app(outbounds[email]);
    const test::SlowDownload download = app.StartDownload();
    ASSERT_TRUE(download.Fetch(megabyte));
    ASSERT_TRUE(becomes([](const ClientTraffic& row) { return row.Down / megabyte == 1; }, email));
    EXPECT_GT(row(email).Up, 0);
    EXPECT_GT(row(email).ExpiryTime, SystemClock());
    EXPECT_EQ(Stored(inbound).at("down").as_int64() / megabyte, 1);

    (void)download.Fetch(megabyte);
    ASSERT_TRUE(becomes([](const ClientTraffic& row) { return !row.Enable; }, email));
    Reconcile();
    EXPECT_TRUE(Ends(download));
  }

  RestartPanel();
  for (const auto& [email, outbound] : outbounds)
    EXPECT_TRUE(test::ClientApp(outbound).IsLockedOut()) << email;

  const auto process = CoreProcess();
  Do("/clients/bulkAdjust", {{"emails", emails}, {"addDays", -2}});
  runJob();
  for (const auto& [email, outbound] : outbounds) EXPECT_TRUE(test::ClientApp(outbound).Download()) << email;
  Reconcile();
  EXPECT_EQ(CoreProcess(), process);
}

// His time begins when he connects himself, and he pays for nothing that the old one still had open.
TEST_P(QuotaTest, WhoGetsAnOldNameStartsAnew) {
  const std::pair<const char*, json::object> kinds[] = {
      {"wireguard", {}}, {"vless", {{"network", "kcp"}}}, {"hysteria", {}}};
  for (const auto& [protocol, stream] : kinds) {
    SCOPED_TRACE(protocol);
    const json::object inbound = AddInbound(protocol, stream);
    const test::ClientApp old(AddClient(inbound, protocol));
    const test::SlowDownload downloads[] = {old.StartDownload(), old.StartDownload()};
    Do(fmt::format("/clients/del/{}", protocol));
    for (const test::SlowDownload& download : downloads) (void)download.Fetch(megabyte, 1s);
    const json::object outbound = AddClient(inbound, protocol, {{"expiryTime", -30 * 86'400'000L}});
    for (const test::SlowDownload& download : downloads) (void)download.Fetch(megabyte, 1s);
    runJob();
    EXPECT_LT(row(protocol).ExpiryTime, 0);
    EXPECT_EQ(row(protocol).Down, 0);
    EXPECT_TRUE(test::ClientApp(outbound).Download(megabyte));
    EXPECT_TRUE(becomes([](const ClientTraffic& row) { return row.Down / megabyte == 1; }, protocol));
    EXPECT_GT(row(protocol).ExpiryTime, 0);
  }
}

TEST_P(QuotaTest, MoreQuotaOrAResetLetsAClientInAgain) {
  const test::ClientApp ann(AddClient(AddInbound("vless"), "ann", {{"totalGB", megabyte}}));
  const std::pair<const char*, json::object> remedies[] = {
      {"/clients/resetTraffic/ann", {}},
      {"/clients/bulkResetTraffic", {{"emails", json::array{"ann"}}}},
      {"/clients/bulkAdjust", {{"emails", json::array{"ann"}}, {"addBytes", 9 * megabyte}}}};
  for (const auto& [path, body] : remedies) {
    SCOPED_TRACE(path);
    (void)ann.Download(megabyte);
    ASSERT_TRUE(becomes([](const ClientTraffic& row) { return !row.Enable; }));
    EXPECT_TRUE(ann.IsLockedOut());
    Do(path, body);
    runJob();
    EXPECT_TRUE(ann.Download());
  }
}

TEST_P(QuotaTest, AResetForgivesWhatWasUsedUntilThen) {
  const test::ClientApp ann(AddClient(AddInbound("vless"), "ann", {{"totalGB", megabyte}}));
  for (const char* path : {"/clients/resetTraffic/ann", "/clients/resetAllTraffics"}) {
    SCOPED_TRACE(path);
    ASSERT_TRUE(ann.Download(2 * megabyte));
    Do(path);
    runJob();
    EXPECT_TRUE(row("ann").Enable);
    EXPECT_LT(row("ann").Down, megabyte);
  }
}

TEST_P(QuotaTest, AnInboundClosesAtItsOwnQuotaUntilItsPeriodBegins) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  ASSERT_TRUE(
      wings().Storage.Database.Execute("UPDATE inbounds SET total = ?, traffic_reset = 'daily'", megabyte));
  (void)ann.Download(2 * megabyte);
  ASSERT_TRUE(becomes([&](const ClientTraffic&) { return Stored(inbound).at("enable") == false; }));
  EXPECT_TRUE(ann.IsLockedOut());
  ASSERT_TRUE(wings().Storage.Settings.SetInt("dailyResetMade", 0));  // as if it were long ago
  wings().Traffic.PeriodicResets.Run();
  EXPECT_TRUE(becomes([&](const ClientTraffic&) { return ann.Download(); }));
}

TEST_P(QuotaTest, BytesCountOnceHoweverTheCoreEnds) {
  const test::ClientApp ann(AddClient(AddInbound("vless"), "ann"));
  const std::function<void()> endings[] = {
      [&] { Do("/server/restartXrayService"); },
      [&] {
        Do("/server/stopXrayService");
        Do("/server/restartXrayService");
      },
      [&] { EXPECT_TRUE(Panel().Panel->Restart()); },
      [&] { RestartPanel(); },
      [&] {
        runJob();  // what a killed core has counted since its last reading dies with it
        killCore();
        EXPECT_TRUE(CoreProcess()->WaitForEnd(10s));
        EXPECT_TRUE(wings().Core.Xray.RestartXray(core::Force::No));
      },
      [] {}};
  std::int64_t downloads = 0;
  for (const auto& end : endings) {
    ASSERT_TRUE(ann.Download(megabyte + 1024));
    end();
    runJob();
    EXPECT_EQ(row("ann").Down / megabyte, ++downloads);
  }
}

TEST_P(QuotaTest, ACrowdOnShadowsocks2022IsServedAsSoonAsItIsRenewed) {
  const json::object inbound = AddInbound("shadowsocks");
  const auto limits =
      json::object{{"enable", false}, {"expiryTime", SystemClock() + 86'400'000}, {"reset", 30}};
  json::array emails;
  for (int i = 0; i < 101; ++i) {
    emails.emplace_back(std::to_string(i));
    AddClient(inbound, std::to_string(i), limits);
  }
  Do("/clients/bulkDisable", {{"emails", emails}});
  Reconcile();
  const test::ClientApp app(OutboundOf(inbound, "100"));
  EXPECT_TRUE(app.IsLockedOut());
  Do("/clients/bulkAdjust", {{"emails", emails}, {"addDays", -2}});
  runJob();
  wings().Core.Xray.PayDebts();  // as the panel does each second
  EXPECT_TRUE(app.Download());
}

TEST_WITH_REAL_CORE(QuotaTest);

}  // namespace
