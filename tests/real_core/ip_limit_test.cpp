// The IP limit, with real downloads from two addresses.
#include <thread>

#include "base/files.h"
#include "core/program/executable.h"
#include "real_core/real_core_fixture.h"

namespace {

using namespace std::chrono_literals;

class IpLimitTest : public test::RealCoreTest {
 protected:
  // The core never lists 127.0.0.1.
  static json::object From(const char* address, json::object outbound) {
    outbound["sendThrough"] = address;
    return outbound;
  }

  // Lives on until `isSo`, for half a minute at most. Meanwhile data comes over the downloads.
  static bool Until(const std::vector<const test::SlowDownload*>& downloads,
                    const std::function<bool()>& isSo) {
    const Context patience = Context().WithTimeout(30s);
    while (!isSo()) {
      for (const test::SlowDownload* download : downloads) (void)download->Fetch(1024, 1s);
      if (!patience.Sleep(100ms)) return false;
    }
    return true;
  }
};

TEST_P(IpLimitTest, TheOlderAddressIsKeptOutAndNobodyElseBehindIt) {
  const std::pair<const char*, json::object> kinds[] = {
      {"vless", {{"limitIp", 1}, {"flow", "xtls-rprx-vision"}}},
      {"shadowsocks", {{"limitIp", 1}}},
      {"hysteria", {{"limitIp", 1}}},
  };
  const auto process = CoreProcess();
  for (const auto& [protocol, fields] : kinds) {
    SCOPED_TRACE(protocol);
    const json::object inbound =
        AddInbound(protocol, protocol == std::string_view("vless") ? Tls() : json::object());
    const json::object ann = AddClient(inbound, fmt::format("ann-{}", protocol), fields);
    const test::ClientApp home(From("127.0.0.2", ann));
    const test::ClientApp neighbour(From("127.0.0.2", AddClient(inbound, fmt::format("ben-{}", protocol))));
    const test::SlowDownload bens = neighbour.StartDownload();
    std::optional<test::SlowDownload> atHome = home.StartDownload();

    const test::ClientApp mobile(From("127.0.0.3", ann));
    std::optional<test::SlowDownload> away = mobile.StartDownload();
    EXPECT_TRUE(Until({&*away}, [&] { return !atHome->Fetch(1024, 1s); }));
    // What it tries again and again doesn't make it the newer address.
    for (int i = 0; i < 5; ++i) {
      atHome.emplace(home.SocksPort());
      EXPECT_TRUE(Until({&*away}, [&] { return !atHome->Fetch(1024, 1s); }));
      EXPECT_TRUE(away->IsAlive());
    }
    EXPECT_TRUE(bens.IsAlive());

    away.reset();
    EXPECT_TRUE(Until({}, [&] { return home.Download(); }));
    std::this_thread::sleep_for(3s);
    EXPECT_TRUE(home.StartDownload().IsAlive());
  }
  EXPECT_EQ(ReadFile(core::GetIPLimitLogPath(Panel().Environment)).value_or(""), "");
  Reconcile();
  EXPECT_EQ(CoreProcess(), process);
}

TEST_WITH_REAL_CORE(IpLimitTest);

}  // namespace
