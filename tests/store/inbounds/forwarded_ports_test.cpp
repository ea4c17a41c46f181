#include "store/inbounds/forwarded_ports.h"

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/store_fixture.h"

namespace {

class ForwardedPortsTest : public test::StoreTest {
 protected:
  void add(Inbound inbound) {
    inbound.Tag = std::to_string(inbound.Port);
    inbound.Enable = true;
    ASSERT_TRUE(db::Insert(Database(), inbound));
  }
  std::string conflict(std::optional<std::int64_t> nodeId, const char* ports) {
    return store::CheckForwardedPortsConflict(
        store::LoadPortConflictContext(Database(), nodeId, 2053).value(), ports);
  }
};

TEST_P(ForwardedPortsTest, NamesWhatHoldsAPort) {
  add({.Remark = "web", .Port = 443, .Protocol = "vless"});
  add({.Port = 7000, .Protocol = "tuic", .Settings = {"{}"}});
  add({.Port = 7001, .Protocol = "amneziawg", .Settings = {R"({"server": {"kernelMode": false}})"}});
  add({.Port = 7002, .Protocol = "amneziawg", .Settings = {R"({"server": {"kernelMode": true}})"}});
  add({.Port = 8000, .Protocol = "vless", .NodeID = 3});

  EXPECT_EQ(conflict({}, "80, 8000"), "");
  EXPECT_EQ(conflict({}, ""), "");
  EXPECT_EQ(conflict({}, "2000-2050, 2053"), "the panel's own port (2053)");
  EXPECT_EQ(conflict({}, "443"), "inbound 'web' (#1, port 443)");
  EXPECT_EQ(conflict({}, "7000"), "inbound '7000' (#2, port 7000)");
  EXPECT_EQ(conflict({}, "64002"), "inbound '7000' (#2)'s own SOCKS5 relay port (64002)");
  EXPECT_EQ(conflict({}, "65103"), "inbound '7001' (#3)'s own SOCKS5 relay port (65103)");
  EXPECT_EQ(conflict({}, "65104"), "");
  EXPECT_EQ(conflict({}, "1-101"), "more than 100 forwarded ports");
  EXPECT_EQ(conflict(3, "2053, 443"), "");
  EXPECT_EQ(conflict(3, "8000"), "inbound '8000' (#5, port 8000)");
}

TEST_ON_BOTH_ENGINES(ForwardedPortsTest);

}  // namespace
