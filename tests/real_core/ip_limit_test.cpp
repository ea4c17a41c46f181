// The IP limit, with the addresses that the core really reports.
#include "base/files.h"
#include "core/program/executable.h"
#include "real_core/real_core_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class IpLimitTest : public test::RealCoreTest {
 protected:
  // The core never lists 127.0.0.1.
  static json::object From(const char* address, json::object outbound) {
    outbound["sendThrough"] = address;
    return outbound;
  }

  std::string Log() { return ReadFile(core::GetIPLimitLogPath(Panel().Environment)).value_or(""); }

  // The attribution is the last step of the job's run.
  std::string Attribution() { return json::serialize(Do("/clients/clientIpsByGuid")); }
};

TEST_P(IpLimitTest, TheOlderOfTwoAddressesIsLoggedAndTheClientStaysInTheCore) {
  const std::pair<json::object, json::object> kinds[] = {
      {AddInbound("vless", Tls()), {{"limitIp", 1}, {"flow", "xtls-rprx-vision"}}},
      {AddInbound("shadowsocks", {}, {{"method", "aes-128-gcm"}}), {{"limitIp", 1}}},
  };
  std::list<test::ClientApp> apps;
  std::vector<test::SlowDownload> downloads;
  for (const auto& [inbound, fields] : kinds) {
    const json::object outbound = AddClient(inbound, std::string(FindText(inbound, "protocol")), fields);
    for (const char* address : {"127.0.0.2", "127.0.0.3"})
      downloads.push_back(apps.emplace_back(From(address, outbound)).StartDownload());
  }
  const auto process = CoreProcess();

  const Context patience = Context().WithTimeout(90s);
  while (std::ranges::count(Log(), '\n') < 2) ASSERT_TRUE(patience.Sleep(100ms)) << Log();
  for (const std::string before = Attribution(); Attribution() == before;) ASSERT_TRUE(patience.Sleep(100ms));

  for (const std::string email : {"vless", "shadowsocks"}) {
    EXPECT_THAT(Log(), HasSubstr("Email = " + email + " || Disconnecting OLD IP = 127.0.0.2 ||"));
    const json::value recorded = Do("/clients/ips/" + email);
    ASSERT_EQ(recorded.as_array().size(), 1) << recorded;
    EXPECT_EQ(FindText(recorded.at(0), "ip"), "127.0.0.3");
  }
  // What comes from the address that the client may keep goes on.
  for (std::size_t i = 0; i < downloads.size(); i += 2) {
    EXPECT_FALSE(downloads[i].IsAlive());
    EXPECT_TRUE(downloads[i + 1].IsAlive());
  }
  for (const test::ClientApp& app : apps) EXPECT_TRUE(app.Download());
  Reconcile();
  EXPECT_EQ(CoreProcess(), process);
}

TEST_WITH_REAL_CORE(IpLimitTest);

}  // namespace
