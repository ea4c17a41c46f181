/*
 * Tests that a client keeps its values on the way through JSON, through its database row and
 * through lists of single changed values. All of these rely on the table that Fields returns, so
 * the first test compares its length with the number of members. The others start from one client
 * with all values set and one with none, and compare the JSON texts.
 */
#include "model/clients/client.h"

#include <boost/pfr/tuple_size.hpp>
#include <gmock/gmock.h>

#include "model/clients/record.h"
#include "model/clients/shared.h"

namespace {

// The keys stand in the order in which they are written, since the texts are compared as a whole.
// No value equals its default, so one that gets lost on the way shows up as a difference.
constexpr const char* fullClient =
    R"({"id":"u","security":"auto","password":"p","flow":"f","reverse":{"tag":"r"},"auth":"a",)"
    R"("privateKey":"pk","publicKey":"pub","allowedIPs":["10.0.0.2/32","fd00::2/128"],)"
    R"("clientHostRuleIds":[3,1],"allowedIPsByInbound":{"7":["10.1.0.2/32"]},"preSharedKey":"psk",)"
    R"("keepAlive":"5-20","forwardedPorts":"80","secret":"s","adTag":"t","email":"e","limitIp":1,)"
    R"("totalGB":2,"expiryTime":-3,"enable":true,"tgId":4,"subId":"sub","group":"g","comment":"c",)"
    R"("reset":5,"resetDay":6,"resetWeekday":7,"resetMax":8,"trafficReset":"daily","trafficResetDay":9,)"
    R"("created_at":10,"updated_at":11})";

// These keys are written even when they are empty; the others are left out.
constexpr const char* emptyClient =
    R"({"security":"","email":"","limitIp":0,"totalGB":0,"expiryTime":0,"enable":false,"tgId":0,"subId":"",)"
    R"("comment":"","reset":0,"resetDay":0,"resetWeekday":0,"resetMax":0})";

TEST(ClientTest, EveryMemberHasItsLineInFields) {
  // The members are counted at compile time. One that is added without its line in Fields would
  // otherwise be missing from the JSON unnoticed.
  EXPECT_EQ(Client::Fields().size(), boost::pfr::tuple_size_v<Client>);
  // Fields of the record may also list values without a column, so only those with one are
  // compared with its members.
  const auto columns = std::ranges::count_if(ClientRecord::Fields(), &Field::Column);
  EXPECT_EQ(columns, boost::pfr::tuple_size_v<ClientRecord>);
}

TEST(ClientTest, KeepsItsJsonForm) {
  for (const char* text : {fullClient, emptyClient}) {
    const auto client = FromJson<Client>(text);
    ASSERT_TRUE(client) << client.error().Text;
    EXPECT_EQ(ToJson(*client).Text, text);
  }
  // An explicitly empty value is distinct from an absent one.
  EXPECT_THAT(ToJson(*FromJson<Client>(R"({"forwardedPorts":"","keepAlive":0})")).Text,
              testing::HasSubstr(R"("keepAlive":0,"forwardedPorts":"",)"));
  for (const char* text :
       {R"({"reverse":"r"})", R"({"reverse":{"tag":1}})", R"({"forwardedPorts":80})",
        R"({"allowedIPsByInbound":{"x":[]}})", R"({"allowedIPsByInbound":{"1":[2]}})", R"({"limitIp":"3"})"})
    EXPECT_FALSE(FromJson<Client>(text)) << text;
}

TEST(ClientTest, SurvivesTheWayThroughItsRow) {
  Client client = *FromJson<Client>(fullClient);
  client.AllowedIPsByInbound.clear();  // not part of the row
  EXPECT_EQ(ToJson(ToClient(ToRecord(client))).Text, ToJson(client).Text);
  EXPECT_EQ(ToJson(ToClient(ToRecord(Client()))).Text, emptyClient);
  EXPECT_EQ(ToRecord(client).AllowedIPs, "10.0.0.2/32,fd00::2/128");
}

TEST(ClientTest, EachValueCanBeToldAndTakenAlone) {
  const Client client = *FromJson<Client>(fullClient);
  for (const Field& field : Client::Fields()) {
    if (KindOfValue(field.Json) == ClientValue::Time) continue;
    const std::vector<std::string> key{field.Json};
    // Copies one value into an empty client, so exactly this key must be reported as changed. This
    // works because no value in fullClient is a default.
    const Client changed = WithValues(Client(), client, key);
    EXPECT_EQ(ChangedValues(Client(), changed), key);
    json::object entry;
    // The same value taken as JSON and parsed again must give the same client as the direct copy.
    TakeValues(client, key, entry);
    EXPECT_EQ(ToJson(*FromJson<Client>(CompactJson(entry))).Text, ToJson(changed).Text);
  }
}

TEST(ClientTest, RowWritesReverseAsItsJson) {
  // A text that is JSON is written as it stands, another becomes a JSON string, and a blank one
  // becomes null, so the row's JSON stays valid whatever is stored.
  const struct {
    const char* stored;
    const char* written;
  } cases[] = {{R"({"tag":"r"})", R"({"tag":"r"})"}, {"r 1", R"("r 1")"}, {" ", "null"}};
  for (const auto& [stored, written] : cases) {
    ClientRecord record;
    record.Reverse.Text = stored;
    const std::string text = ToJson(record).Text;
    EXPECT_THAT(text, testing::HasSubstr(fmt::format(R"("reverse":{},)", written)));
    EXPECT_THAT(text, testing::Not(testing::HasSubstr("clientHostRuleIds")));
  }
}

TEST(ClientTest, NormalizesHostRuleIds) {
  using Ids = std::vector<std::int64_t>;
  // Zero, negative and repeated ids are dropped, and the rest keep the order in which they first
  // appear.
  EXPECT_EQ(NormalizeClientHostRuleIds(Ids{3, 0, 1, 3, -1}), (Ids{3, 1}));
  // A list that has lost all its ids is still a list, and differs from one that was never given.
  EXPECT_EQ(EncodeClientHostRuleIds(NormalizeClientHostRuleIds(Ids{0})), "[]");
  EXPECT_EQ(EncodeClientHostRuleIds(NormalizeClientHostRuleIds({})), "null");
}

TEST(ClientTest, TurnsLegacyTextsIntoNumbers) {
  // " 1 234 " loses its blanks and becomes 1234, while "" and "1.5" are no whole numbers and their
  // keys are removed. The email stays a text although it looks like a number. The second call
  // finds nothing left to change and returns false.
  json::object client =
      ParseJsonObject(R"({"tgId":" 1 234 ","limitIp":"","email":"5","totalGB":"-7","reset":"1.5",)"
                      R"("expiryTime":8})")
          .value();
  EXPECT_TRUE(NormalizeLegacyClientFields(client));
  EXPECT_EQ(CompactJson(client), R"({"tgId":1234,"email":"5","totalGB":-7,"expiryTime":8})");
  EXPECT_FALSE(NormalizeLegacyClientFields(client));
}

}  // namespace
