/*
 * Drives the local runtime against a fake core and checks its two outlets: the calls that reach
 * the core, and the notes that a callback gets when an inbound belongs to one of the panel's own
 * servers. A test starts the core, makes changes through local, then reads one or both records.
 * Reading a record empties it, so an expectation covers just what happened since the previous
 * read, and an extra or missing read shifts what later checks see.
 */
#include "runtime/local.h"

#include "core/core_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class LocalRuntimeTest : public test::CoreTest {
 protected:
  // The fixed Id is the 7 in expected notes such as "tuic follows 7", while the recorded core
  // calls name the inbound by its tag.
  static Inbound inboundOf(const std::string& protocol, const std::string& tag) {
    return {.Id = 7,
            .Enable = true,
            .Port = test::FreePort(),
            .Protocol = protocol,
            .Settings = {R"({"clients":[],"decryption":"none"})"},
            .StreamSettings = {R"({"network":"tcp"})"},
            .Tag = tag};
  }
  static Client named(const std::string& email) {
    return {.ID = "0d1b1f4e-7d5c-4a93-8e4f-1c8a2c3b4d5e", .Email = email, .Enable = true};
  }

  std::vector<std::string> Told() { return std::exchange(told, {}); }

  const Context context;
  std::vector<std::string> told;
  // The callback writes to told through this, so told is declared before local and outlives it.
  runtime::Local local{xray, [this](std::string_view protocol, std::int64_t id) -> Result<void> {
                         told.push_back(fmt::format("{} follows {}", protocol, id));
                         return {};
                       }};
};

TEST_F(LocalRuntimeTest, ChangesTheRunningCore) {
  Inbound inbound = inboundOf("vless", "in-1");
  EXPECT_THAT(local.AddInbound(context, inbound).error().Text, "local xray is not running");
  Start();
  ASSERT_TRUE(local.AddInbound(context, inbound));
  ASSERT_TRUE(local.AddClient(context, inbound, named("ann")));
  EXPECT_THAT(standin.Calls(), ElementsAre("AddInbound in-1", StartsWith("AddUser in-1 ann")));

  // A disabled client must not end up in the core: the three changes below leave two removals and
  // no AddUser.
  Client ann = named("ann");
  ann.Enable = false;
  ASSERT_TRUE(local.AddClient(context, inbound, ann));
  ASSERT_TRUE(local.UpdateClient(context, inbound, ann, ann));
  ASSERT_TRUE(local.DetachClient(context, inbound, {.Email = "ann"})) << "who is gone already";
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveUser in-1 ann", "RemoveUser in-1 ann"));

  Inbound renamed = inbound;
  renamed.Tag = "in-2";
  ASSERT_TRUE(local.UpdateInbound(context, inbound, renamed));
  renamed.Enable = false;
  ASSERT_TRUE(local.UpdateInbound(context, renamed, renamed));
  EXPECT_THAT(standin.Calls(), ElementsAre("RemoveInbound in-1", "AddInbound in-1", "RemoveInbound in-1"));
}

TEST_F(LocalRuntimeTest, AShadowsocksClientGetsTheMethodOfItsInbound) {
  Inbound inbound = inboundOf("shadowsocks", "in-1");
  inbound.Settings = {R"({"method":"aes-256-gcm","clients":[]})"};
  Start();
  ASSERT_TRUE(local.AddInbound(context, inbound));
  // The client brings a password but no method, so the AES_256_GCM in the recorded call has to
  // come from the settings of the inbound.
  ASSERT_TRUE(local.AddClient(context, inbound, {.Password = "p", .Email = "ann", .Enable = true}));
  EXPECT_THAT(standin.Calls(), testing::Contains(HasSubstr("AES_256_GCM")));
}

TEST_F(LocalRuntimeTest, AUserWhomTheCoreKeepsIsNotReplaced) {
  const Inbound inbound = inboundOf("vless", "in-1");
  Start();
  ASSERT_TRUE(local.AddInbound(context, inbound));
  ASSERT_TRUE(local.AddClient(context, inbound, named("ann")));
  // Drops the setup calls, so that the last check sees the update alone. Once the removal of ann
  // fails, the update has to stop: adding bob as well would leave two users for one client.
  standin.Calls();
  standin.Give("RemoveUser", {.Error = "broken"});
  EXPECT_THAT(local.UpdateClient(context, inbound, named("ann"), named("bob")).error().Text,
              HasSubstr("broken"));
  EXPECT_THAT(standin.Calls(), ElementsAre(StartsWith("RemoveUser")));
}

TEST_F(LocalRuntimeTest, HandsInboundsToThePanelsOwnServers) {
  // Told names the server that is left before the one that is entered, and a protocol that stays
  // gets one note, not two. From tuic to amneziawg the core is still asked to remove in-1, whereas
  // from amneziawg to mtproto it hears nothing.
  const struct {
    const char* From;
    const char* To;
    std::vector<std::string> Told;
    std::vector<std::string> Core;
  } cases[] = {
      {"vless", "tuic", {"tuic follows 7"}, {"RemoveInbound in-1"}},
      {"tuic", "vless", {"tuic follows 7"}, {"AddInbound in-1"}},
      {"mtproto", "mtproto", {"mtproto follows 7"}, {}},
      {"tuic", "amneziawg", {"tuic follows 7", "amneziawg follows 7"}, {"RemoveInbound in-1"}},
      {"amneziawg", "mtproto", {"amneziawg follows 7", "mtproto follows 7"}, {}},
  };
  Start();
  for (const auto& [from, to, servers, core] : cases) {
    if (from == std::string("vless")) {
      ASSERT_TRUE(local.AddInbound(context, inboundOf(from, "in-1")));
    }
    standin.Calls();
    EXPECT_TRUE(local.UpdateInbound(context, inboundOf(from, "in-1"), inboundOf(to, "in-1")));
    EXPECT_EQ(Told(), servers) << from << " to " << to;
    EXPECT_EQ(standin.Calls(), core) << from << " to " << to;
    // A change to tuic leaves a debt, and taking it has to clear it: the first row leaves one, the
    // second expects none.
    const std::string owed = xray.Debts().Take(core::Debt::Comparison);
    EXPECT_EQ(owed, to == std::string("tuic") ? "the relay of inbound in-1" : "") << from << " to " << to;
  }

  // A disabled inbound is reported to its server too, which otherwise would not learn that it was
  // switched off.
  Inbound off = inboundOf("amneziawg", "in-1");
  off.Enable = false;
  EXPECT_TRUE(local.UpdateInbound(context, off, off));
  EXPECT_THAT(Told(), ElementsAre("amneziawg follows 7"));
}

}  // namespace
