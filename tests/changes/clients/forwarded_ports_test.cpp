// No two clients of a machine get the same port forwarded: the visitors of one would reach the other's
// device.
#include <gmock/gmock.h>

#include "changes/changes_fixture.h"

namespace {

using changes::Sender;
using testing::HasSubstr;
using testing::SizeIs;

// Two inbounds on this machine and one on a node. Faults are compared as one string of field, rule
// and parameter, such as "forwardedPorts taken ann", where the last word names the client who
// holds the port.
class ForwardedPortsOfClientsTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    // A skip in the base's SetUp only leaves that function, so this one has to stop by itself
    // before it touches the database.
    if (IsSkipped()) return;
    node_ = AddNode();
    ASSERT_TRUE(Database().Execute("UPDATE nodes SET panel_version = ?", std::string("v3.7.0")));
    // The two local inbounds need different ports of their own. The one on the node can repeat
    // 51820, being on another machine.
    here = add({.Port = 51820, .Protocol = "amneziawg"});
    alsoHere = add({.Port = 51821, .Protocol = "amneziawg"});
    there = add({.Port = 51820, .Protocol = "amneziawg", .NodeID = node_});
  }

  std::int64_t add(Inbound inbound) {
    inbound.Settings.Text = R"({"server": {"subnetIp": "10.8.1.0"}})";
    const auto added = Changes().Inbounds.AddInbound(inbound, Sender::Panel);
    // A failure is reported here and gives the id 0, so SetUp runs on and the test fails by this
    // message.
    EXPECT_TRUE(added) << added.error().Text;
    return added ? added->Id : 0;
  }

  static Client with(const std::string& email, const std::string& ports) {
    Client client = Named(email);
    client.ForwardedPorts = ports;
    return client;
  }
  std::string create(const Client& client, const changes::InboundIds& ids, Sender sender = Sender::Panel) {
    return faultOf(Changes().Directory.Create({.Client = client, .InboundIds = ids}, sender));
  }
  // Begins with the stored client, so his keys and other fields go back as they are and only the
  // ports can be refused.
  std::string update(std::int64_t id, const std::string& email, const std::string& ports,
                     Sender sender = Sender::Panel) {
    Client client = StoredClient(id, email);
    client.ForwardedPorts = ports;
    // Makes the form differ from what is stored even if the ports are the same, so the update has
    // something to save.
    client.Comment += "edited";
    return faultOf(Changes().Directory.UpdateByEmail(email, {.Client = client, .Sender = sender}));
  }

  // Empty on success. Errors without a structured fault give their plain text, so an unexpected
  // one shows up in the comparison.
  static std::string faultOf(const auto& done) {
    if (done) return "";
    const auto fault = done.error().Fault;
    return fault ? fmt::format("{} {} {}", fault->Field, fault->Rule, fault->Param) : done.error().Text;
  }

  std::int64_t here = 0, alsoHere = 0, there = 0;

 private:
  std::int64_t node_ = 0;
};

TEST_P(ForwardedPortsOfClientsTest, BelongToOneOfThem) {
  const char* annHasIt = "forwardedPorts taken ann";
  ASSERT_EQ(create(with("ann", "8000-8010, 9000"), {here, alsoHere}), "") << "he may have them on both";
  // A client who is off keeps his ports reserved: the cases below still expect them to be taken.
  ASSERT_TRUE(Changes().Directory.SetClientEnableByEmail("ann", false));  // he may pay again
  // 8005 lies inside ann's 8000-8010, and 8010-8020 meets it only at its last port, from another
  // inbound. 8011 is the first free port behind it. 9000 is hers too, but only on this machine.
  const struct {
    const char* Ports;
    std::int64_t Inbound;
    const char* Fault;
  } cases[] = {{"8005", here, annHasIt},
               {"7999; 8010-8020", alsoHere, annHasIt},
               {"8011-8012", here, ""},
               {"9000", there, ""}};  // another machine
  for (const auto& [ports, id, fault] : cases) {
    EXPECT_EQ(create(with("bob", ports), {id}), fault) << ports;
    // Where the creation was refused, bob is stored without ports, so that the same ports can be
    // tried by an update as well.
    if (*fault) {
      ASSERT_EQ(create(with("bob", ""), {id}), "");
    }
    // Where the creation went through, this sends bob's own ports again, which must not clash with
    // himself.
    EXPECT_EQ(update(id, "bob", ports), fault) << ports;
    ASSERT_TRUE(Changes().Directory.DeleteByEmail("bob", false));
  }
}

TEST_P(ForwardedPortsOfClientsTest, AreGivenOnceInAList) {
  const auto exported = [&](const Client& client) {
    ExportedClient one;
    one.Client = client;
    return one;
  };
  // The clash is within the list itself: bob's 79-81 contains the 80 that ann gets one entry
  // earlier, on another inbound. Only bob is skipped, and cid behind him is still created.
  const auto created =
      Changes().BulkClients.BulkCreate({{.Client = with("ann", "80"), .InboundIds = {here}},
                                        {.Client = with("bob", "79-81"), .InboundIds = {alsoHere}},
                                        {.Client = with("cid", "82"), .InboundIds = {here}}});
  EXPECT_EQ(created->Created, 2);
  ASSERT_THAT(created->Skipped, SizeIs(1));
  EXPECT_THAT(created->Skipped[0].Reason, HasSubstr(R"(port 80 is already forwarded to client "ann")"));

  const std::vector<ExportedClient> file{exported(with("bob", "82")), exported(with("dan", "83"))};
  // The preview comes first, as a braced list is evaluated from left to right. It must store
  // nothing: if it left dan behind, the import could not count him as created.
  for (const auto& imported : {Changes().ClientTransfer.PreviewImport(file, {here}),
                               Changes().ClientTransfer.ImportClients(file, {here})}) {
    EXPECT_EQ(imported->Created, 1);
    ASSERT_THAT(imported->Skipped, SizeIs(1));
    EXPECT_THAT(imported->Skipped[0].Reason, HasSubstr(R"(port 82 is already forwarded to client "cid")"));
  }

  // Clients who arrive inside a new inbound's settings are checked too. Port 83 went to dan with
  // the import above.
  const Inbound copy{.Port = 51822,
                     .Protocol = "amneziawg",
                     .Settings = {R"({"clients": [{"email": "eve", "forwardedPorts": "83",)"
                                  R"("publicKey": "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="}]})"}};
  EXPECT_EQ(faultOf(Changes().Inbounds.AddInbound(copy, Sender::Panel)), "forwardedPorts taken dan");
}

TEST_P(ForwardedPortsOfClientsTest, OfOlderClashesStayEditableAndMastersAreObeyed) {
  ASSERT_EQ(create(with("ann", "80"), {here}), "");
  // A master may store a clash, which is how the older one comes about that the next lines edit.
  ASSERT_EQ(create(with("bob", "80"), {alsoHere}, Sender::Master), "");
  EXPECT_EQ(update(alsoHere, "bob", "80"), "");
  // Only added ports are checked: 80 was bob's before, clash or not, and 81 is free.
  EXPECT_EQ(update(alsoHere, "bob", "80,81"), "");
  // Her own 80 is no obstacle, but 81 has been bob's since the update before.
  EXPECT_EQ(update(here, "ann", "80-82"), "forwardedPorts taken bob");
  EXPECT_EQ(update(here, "ann", "80-82", Sender::Master), "");
}

// Both have looked before either was stored.
TEST_P(ForwardedPortsOfClientsTest, AreGivenOnceToThoseWhoComeAtOnce) {
  // The threads alternate between two inbounds, so a lock for each inbound alone would let two of
  // them through.
  constexpr int count = 8;
  std::atomic<int> created = 0;
  {
    // The jthreads join when this block ends, so the count is final before it is read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < count; ++i)
      threads.emplace_back([&, i] {
        if (create(with(fmt::format("c{}", i), "80"), {i % 2 ? here : alsoHere}).empty()) ++created;
      });
  }
  EXPECT_EQ(created, 1);
}

TEST_ON_BOTH_ENGINES(ForwardedPortsOfClientsTest);

}  // namespace
