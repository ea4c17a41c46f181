// Clients whom the charge has switched off for their limits, and who get more.
#include "changes/traffic/traffic_fixture.h"
#include "support/agreement.h"

namespace {

using test::Day;

// Clients who have hit both limits at once, so lifting only one of them must leave them off. The
// checks compare State(), whose byte figure is what the client has used, not what is left: a reset
// shows as 0 bytes.
class EndedTest : public test::TrafficTest {
 protected:
  // Adds a client on two inbounds, who has used 10 of 10 bytes and whose time is over.
  Client endedClient() {
    // Static, so that emails stay distinct over the cases and tests of a run: client1, client2 and
    // so on.
    static int count = 0;
    const Client client =
        Limited(fmt::format("client{}", ++count), {.TotalGB = 10, .ExpiryTime = Now, .Enable = true});
    AddInbound({.Protocol = "vless"}, {client});
    AddInbound({.Protocol = "trojan"}, {client});
    // The charge of 10 bytes reaches the quota of 10 while the expiry is already Now, so both
    // limits have run out.
    EXPECT_TRUE(Use({{client.Email, 10}}));
    return client;
  }

  Result<void> save(const Client& form) {
    return Changes().Directory.UpdateByEmail(form.Email, {.Client = form});
  }
};

TEST_P(EndedTest, GoOnAtOnceWhateverGivesThemMore) {
  const auto extended = [&](Client client) {
    // Counted from Now, not from the old expiry. With 20 bytes allowed and 10 used, neither limit
    // holds him any longer.
    client.ExpiryTime = Now + 30 * Day;
    client.TotalGB = 20;
    client.Enable = false;  // as the form shows it
    return client;
  };
  const auto inAMonth = [&](UnixMs) { return Now + 30 * Day; };
  changes::Directory& directory = Changes().Directory;
  changes::BulkClients& bulk = Changes().BulkClients;
  const struct {
    const char* What;
    std::function<bool(const Client&)> Change;
    const char* State;
  } cases[] = {
      {"the form", [&](const Client& client) { return !!save(extended(client)); },
       "on, 30 days left, 10 bytes"},
      {"many at once",
       [&](const Client& client) {
         // Adds to the stored values instead of replacing them: expiry Now + 30 days, quota 10 +
         // 10 = 20, the same as the form gives.
         return bulk.BulkAdjust({client.Email}, {.AddDays = 30, .AddBytes = 10})->Adjusted == 1;
       },
       "on, 30 days left, 10 bytes"},
      {"one by one",
       [&](const Client& client) {
         // The 1 can't be a single byte: he has used 10, and he is expected to be on afterwards.
         return directory.ChangeClientExpiryByEmail(client.Email, inAMonth) &&
                directory.SetClientQuotaByEmail(client.Email, 1);
       },
       "on, 30 days left, 10 bytes"},
      {"a further inbound",
       [&](const Client& client) {
         // Here he exists already, so Create has to attach him to a third inbound and extend him
         // there. The listed fields leave out his enable flag.
         const std::int64_t id = AddInbound({.Protocol = "vmess"});
         return !!directory.Create({.Client = extended(client), .InboundIds = {id}}, changes::Sender::Panel,
                                   {"email", "subId", "expiryTime", "totalGB"});
       },
       "on, 30 days left, 10 bytes"},
      {"a reset and more time",
       [&](const Client& client) {
         // The quota stays at 10. The reset alone makes room below it.
         return Changes().ClientResets.ResetTrafficByEmail(client.Email) &&
                directory.ChangeClientExpiryByEmail(client.Email, inAMonth);
       },
       "on, 30 days left, 0 bytes"},
      {"more time and a corrected usage",
       [&](const Client& client) {
         // 0 up and 5 down make 5 of 10 bytes, which is below the unchanged quota.
         return directory.ChangeClientExpiryByEmail(client.Email, inAMonth) &&
                Changes().ClientResets.UpdateClientTrafficByEmail(client.Email, 0, 5);
       },
       "on, 30 days left, 5 bytes"},
      {"only more time",
       [&](const Client& client) { return !!directory.ChangeClientExpiryByEmail(client.Email, inAMonth); },
       "off, 30 days left, 10 bytes"},
  };
  for (const auto& [what, change, state] : cases) {
    const Client client = endedClient();
    EXPECT_TRUE(change(client)) << what;
    EXPECT_EQ(State(client.Email), state) << what;
  }
  // Looked at once for the whole database, when the clients of the cases above are all still in
  // it.
  EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty());
}

TEST_P(EndedTest, StayOffIfTheirOperatorHasSwitchedThemOff) {
  const std::function<bool(const std::string&)> ways[] = {
      [&](auto& email) { return Changes().BulkClients.BulkSetEnable({email}, false)->Changed == 1; },
      [&](auto& email) { return !!Changes().Directory.SetClientEnableByEmail(email, false); }};
  for (const auto& switchOff : ways) {
    Client client = endedClient();
    // The mark must be there first, or its absence after the switch would prove nothing.
    EXPECT_TRUE(ToJson(Row(client.Email)).Text.contains("endedBy"));
    EXPECT_TRUE(switchOff(client.Email));
    EXPECT_FALSE(ToJson(Row(client.Email)).Text.contains("endedBy")) << "pages show him as ended";
    // Zero means no limit, so State() names no days. Lifting both limits would bring an ended
    // client back, but the operator's switch has taken the mark away, and he stays off.
    client.ExpiryTime = client.TotalGB = 0;
    client.Enable = false;
    EXPECT_TRUE(save(client));
    EXPECT_EQ(State(client.Email), "off, 10 bytes");
  }
}

TEST_ON_BOTH_ENGINES(EndedTest);

}  // namespace
