// A client's quota, from its first byte to its renewal.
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
  // Runs the job until the client's traffic row meets the condition, for at most 20 s.
  bool becomes(const std::function<bool(const ClientTraffic&)>& condition) {
    wiring::Wings& wings = Panel().Panel->Wings;
    for (const Context patience = Context().WithTimeout(20s); patience.Sleep(100ms);) {
      wings.Traffic.CoreTraffic.Run(patience);
      if (condition(db::First<ClientTraffic>(wings.Storage.Database, "").value())) return true;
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

TEST_WITH_REAL_CORE(QuotaTest);

}  // namespace
