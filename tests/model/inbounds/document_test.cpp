/*
 * Checks SettingsDocument, which holds an inbound's settings as JSON text, allows edits of its
 * clients and merges them with what others saved meanwhile. Until something really changes, Text
 * returns the original bytes; after that the JSON is written anew. Base keeps the text the edits
 * started from, and Rebase compares both sides with it to tell who changed what. Clients are
 * matched by email. The last test compares random merges with the same edits made in a single
 * document.
 */
#include "model/inbounds/document.h"

#include <gtest/gtest.h>

#include "base/random.h"
#include "support/json.h"

namespace {

// value() throws on text that can't be parsed, so a mistake in a test's own JSON ends that test.
SettingsDocument parse(const std::string& text) { return SettingsDocument::Parse(text).value(); }

std::string clientsOf(const SettingsDocument& settings) {
  return CompactJson(ParseJson(settings.Text())->at("clients"));
}

TEST(SettingsDocumentTest, ReadsClients) {
  const auto emails = [](std::string_view text) {
    std::string list;
    const auto clients = ParseInboundSettingsClients(text);
    if (!clients) return "error: " + clients.error().Text;
    // The brackets make spaces and empty emails visible.
    for (const Client& client : *clients) list += "[" + client.Email + "]";
    return list;
  };
  EXPECT_EQ(emails(""), "error: inbound settings is empty\n");
  EXPECT_EQ(emails(" \n "), "error: inbound settings is empty\n");
  // A JSON null counts as empty settings, like blank text, whereas an empty object is valid and
  // has no clients.
  EXPECT_EQ(emails(" null "), "error: inbound settings is empty\n");
  EXPECT_EQ(emails("{}"), "");
  EXPECT_EQ(emails(R"({"clients": null})"), "");
  // Member names match in any case, unknown members are skipped, the email keeps its spaces, and a
  // null entry becomes a client with empty fields.
  EXPECT_EQ(emails(R"({"clients": [{"Email": "a", "x": {}}, {"EMAIL": " b "}, null]})"), "[a][ b ][]");
  // One entry of a wrong type makes the whole list fail, so no client is silently lost.
  for (const char* broken : {"{", "[]", R"({"clients": "a"})", R"({"clients": {}})", R"({"clients": ["a"]})",
                             R"({"clients": [{"limitIp": "3"}]})", R"({"clients": [{"limitIp": 1.5}]})",
                             R"({"clients": [{"enable": 1}]})", R"({"clients": [{"email": 1}]})"})
    EXPECT_TRUE(emails(broken).starts_with("error: ")) << broken;
}

TEST(SettingsDocumentTest, ReadsEveryMemberOfAClient) {
  // The members stand in the order in which they are written, and zeros are included, so the
  // result can be compared byte by byte. totalGB is 2^53 + 1, which a double can't hold: a detour
  // through one would give 9007199254740992.
  const std::string text =
      R"({"id":"u","security":"auto","password":"p","flow":"f","reverse":{"tag":"t"},"auth":"a",)"
      R"("privateKey":"k","publicKey":"l","allowedIPs":["10.0.0.2/32"],"clientHostRuleIds":[3],)"
      R"("allowedIPsByInbound":{"4":["10.0.0.3/32"]},"preSharedKey":"m","keepAlive":"15-25",)"
      R"("forwardedPorts":"80","secret":"s","adTag":"d","email":"e","limitIp":1,"totalGB":9007199254740993,)"
      R"("expiryTime":-2,"enable":true,"tgId":3,"subId":"i","group":"g","comment":"c","reset":4,"resetDay":0,)"
      R"("resetWeekday":0,"resetMax":5,"trafficReset":"daily","trafficResetDay":6,"created_at":7,)"
      R"("updated_at":8})";
  EXPECT_EQ(ToJson(parse(R"({"clients": [)" + text + "]}").Clients()->at(0)).Text, text);
}

TEST(SettingsDocumentTest, UnchangedKeepsItsBytes) {
  // The odd spaces and 1.50 survive only if the text isn't written anew.
  const std::string text = R"({ "x": 1.50,"clients":[{"email":"a"}] })";
  SettingsDocument settings = parse(text);
  // The callback's result says whether it changed the client; false leaves the document unchanged.
  EXPECT_FALSE(settings.ChangeClients([](json::object&) { return false; }));
  EXPECT_EQ(settings.RemoveClients([](const json::object&) { return false; }), 0U);
  // These clients differ from ours in spacing only, which is no change.
  settings.KeepStoredClients(parse(R"({"clients": [ {"email": "a"} ]})"));
  EXPECT_EQ(settings.Text(), text);
  EXPECT_FALSE(settings.IsChanged());

  // After a real edit the text is written with sorted members and an indent of two, and 5.0
  // becomes 5.
  settings.Edit()["x"] = 5.0;
  EXPECT_EQ(settings.Text(),
            "{\n  \"clients\": [\n    {\n      \"email\": \"a\"\n    }\n  ],\n  \"x\": 5\n}");
  EXPECT_EQ(settings.Base(), text);
}

TEST(SettingsDocumentTest, FindsClientsAfterEveryChange) {
  // "x" is no object but keeps its place, so the first client with email a has index 1. The second
  // one with that email is hidden behind it.
  SettingsDocument settings =
      parse(R"({"clients": ["x", {"email": "a"}, {"email": "b"}, {"email": "a", "second": 1}]})");
  EXPECT_EQ(settings.FindClient("a"), settings.Entries()[1].if_object());
  EXPECT_FALSE(settings.FindClient("A"));
  // An empty email finds nothing, so entries without one can't be mistaken for each other.
  EXPECT_FALSE(settings.FindClient(""));
  // Both clients named a go. b moves from index 2 to 1, so a position remembered from before the
  // removal would be wrong.
  EXPECT_EQ(settings.RemoveClients([](const json::object& client) { return EmailOf(client) == "a"; }), 2U);
  EXPECT_FALSE(settings.FindClient("a"));
  EXPECT_TRUE(settings.FindClient("b"));
  settings.AppendClient({{"email", "c"}});
  EXPECT_TRUE(settings.FindClient("c"));
  EXPECT_TRUE(settings.ChangeClients([](json::object& client) {
    // A rename has to reach the lookup as well: c must be gone and d found.
    client["email"] = "d";
    return true;
  }));
  EXPECT_FALSE(settings.FindClient("c"));
  EXPECT_TRUE(settings.FindClient("d"));

  SettingsDocument none = parse("{}");
  EXPECT_FALSE(none.HasClients());
  // The list is created when the first client is added.
  none.AppendClient({{"email", "a"}});
  EXPECT_EQ(clientsOf(none), R"([{"email":"a"}])");
}

TEST(SettingsDocumentTest, KeepsTheStoredClients) {
  const auto keep = [](const char* edited, const char* stored) {
    SettingsDocument settings = parse(edited);
    settings.KeepStoredClients(parse(stored));
    return CompactJson(ParseJson(settings.Text()).value());
  };
  EXPECT_EQ(keep(R"({"clients": [1], "x": 1})", R"({"clients": [2]})"), R"({"clients":[2],"x":1})");
  // If nothing is stored, the edited list goes too, while a stored list that is empty, as in the
  // next case, is kept as an empty one.
  EXPECT_EQ(keep(R"({"clients": [1], "x": 1})", "{}"), R"({"x":1})");
  EXPECT_EQ(keep(R"({"x": 1})", R"({"clients": []})"), R"({"clients":[],"x":1})");
  EXPECT_EQ(keep(R"({"x": 1})", R"({"y": 2})"), R"({"x":1})");
}

// A case names what each side makes of the base; members are written as in JSON.
TEST(SettingsDocumentTest, RebasesOntoWhatOthersChanged) {
  const std::string base =
      R"({"clients": [{"email": "a", "enable": true, "totalGB": 1}, {"email": "b"}], "x": 1})";
  const auto rebase = [&](const std::string& ours, const std::string& theirs) {
    SettingsDocument settings = parse(base);
    // Our side replaces the whole object, so a member that ours doesn't repeat counts as taken
    // away.
    settings.Edit() = ParseJsonObject(ours).value();
    const auto rebased = settings.Rebase(theirs);
    return rebased ? CompactJson(ParseJson(settings.Text()).value()) : "error";
  };
  // Merging goes down to the members of a client. With a base of totalGB 1 and enable true, our
  // totalGB 2 and their enable false both end up in the result. If both sides changed the same
  // member, ours wins, and a client that both added is taken from ours whole. A client they
  // removed goes if we left it alone, but stays if we changed it. One that we removed stays away
  // even if they changed it.
  const struct {
    const char* what;
    std::string ours;
    std::string theirs;
    // Our clients come first and their new ones follow. Members are sorted, and 1.0 equals 1, so
    // rewriting a number that way is no change.
    const char* merged;
  } cases[] = {
      {"both add a client",
       R"({"clients": [{"email": "a", "enable": true, "totalGB": 1}, {"email": "b"}, {"email": "c"}], "x": 1})",
       R"({"clients": [{"email": "d"}, {"email": "a", "enable": true, "totalGB": 1}, {"email": "b"}], "x": 1})",
       R"({"clients":[{"email":"a","enable":true,"totalGB":1},{"email":"b"},{"email":"c"},{"email":"d"}],"x":1})"},
      {"both add the same client", R"({"clients": [{"email": "c", "ours": 1}]})",
       R"({"clients": [{"email": "c", "theirs": 1}]})", R"({"clients":[{"email":"c","ours":1}]})"},
      {"each changes another member",
       R"({"clients": [{"email": "a", "enable": true, "totalGB": 2}], "x": 1})",
       R"({"clients": [{"email": "a", "enable": false, "totalGB": 1, "new": 1}], "x": 1})",
       R"({"clients":[{"email":"a","enable":false,"new":1,"totalGB":2}],"x":1})"},
      {"ours wins on the same member",
       R"({"clients": [{"email": "a", "enable": true, "totalGB": 2}], "x": 2})",
       R"({"clients": [{"email": "a", "enable": true, "totalGB": 3}], "x": 3})",
       R"({"clients":[{"email":"a","enable":true,"totalGB":2}],"x":2})"},
      {"ours takes a member away", R"({"clients": [{"email": "a", "enable": true}]})",
       R"({"clients": [{"email": "a", "enable": false, "totalGB": 3}], "x": 3, "y": 1})",
       R"({"clients":[{"email":"a","enable":false}],"y":1})"},
      {"they removed an untouched client and a changed one",
       R"({"clients": [{"email": "a", "enable": false, "totalGB": 1.0}, {"email": "b"}], "x": 1})",
       R"({"clients": [], "x": 1})", R"({"clients":[{"email":"a","enable":false,"totalGB":1}],"x":1})"},
      {"ours removed a client that they changed", R"({"clients": [{"email": "b"}], "x": 1})",
       R"({"clients": [{"email": "a", "enable": false}, {"email": "b"}], "x": 1})",
       R"({"clients":[{"email":"b"}],"x":1})"},
      {"entries without email are ours'",
       R"({"clients": [7, {"id": 1}, {"email": 3}, {"email": "b"}], "x": 1})",
       R"({"clients": [8, {"id": 2}], "x": 1})", R"({"clients":[7,{"id":1},{"email":3}],"x":1})"},
      {"ours has no list any more", R"({"x": 2})", R"({"clients": [{"email": "d"}], "x": 1})", R"({"x":2})"},
      {"they have no list", R"({"clients": [{"email": "c"}], "x": 1})", R"({"x": 1})",
       R"({"clients":[{"email":"c"}],"x":1})"},
      {"another member is theirs", R"({"clients": [{"email": "b"}], "x": 1})",
       R"({"clients": [{"email": "b"}], "x": {"deep": [1, 2]}})",
       R"({"clients":[{"email":"b"}],"x":{"deep":[1,2]}})"},
      {"their text is broken", R"({"clients": []})", "{", "error"},
  };
  for (const auto& [what, ours, theirs, merged] : cases) EXPECT_EQ(rebase(ours, theirs), merged) << what;
  // Their text has one more space than the base but the same content, so nothing of theirs is
  // merged in. The large number must come out as an integer, without an exponent.
  EXPECT_EQ(rebase(R"({"x": 1735689600000})", base + " "), R"({"x":1735689600000})");
}

TEST(SettingsDocumentTest, AnUnchangedDocumentBecomesTheirs) {
  SettingsDocument settings = parse(R"({"clients": []})");
  const std::string theirs = R"({"clients":[ {"email": "a"} ]})";
  ASSERT_TRUE(settings.Rebase(theirs));
  // With no edits of our own there is nothing to merge, so their bytes are taken as they are,
  // spaces included.
  EXPECT_EQ(settings.Text(), theirs);

  // A further edit is relative to the new base.
  settings.AppendClient({{"email", "b"}});
  // The base now has a, ours added b and theirs c. All three remain, ours before theirs.
  ASSERT_TRUE(settings.Rebase(R"({"clients": [{"email": "a"}, {"email": "c"}]})"));
  EXPECT_EQ(clientsOf(settings), R"([{"email":"a"},{"email":"b"},{"email":"c"}])");
}

// Whatever two sides do to different clients, both is in the result.
TEST(SettingsDocumentTest, MergesRandomEditsOfDifferentClients) {
  for (int round = 0; round < 200; ++round) {
    json::array clients;
    for (int i = 0; i < 8; ++i) clients.push_back({{"email", fmt::format("c{}", i)}, {"n", 0}});
    const std::string base = WrittenJson(json::object{{"clients", clients}});
    // Both sides start from the same base, and the document below receives the edits of both, so
    // it shows what a merge has to yield.
    SettingsDocument sides[] = {parse(base), parse(base)};
    SettingsDocument both = parse(base);
    for (int i = 0; i < 8; ++i) {
      // The email and the random choice are fixed when the lambda is made. It runs twice, and a
      // number drawn inside it could differ between the side and the expected document.
      const auto edit = [&, email = fmt::format("c{}", i),
                         what = RandomBelow(3)](SettingsDocument& settings) {
        const auto isIt = [&](const json::object& client) { return EmailOf(client) == email; };
        // 0 removes the client, 1 changes it, and 2 leaves it alone, so a round may also have a
        // side without edits.
        if (what == 0) settings.RemoveClients(isIt);
        if (what == 1)
          settings.ChangeClients([&](json::object& client) {
            if (isIt(client)) client["n"] = 1;
            return isIt(client);
          });
      };
      // Each client is edited on one side only, so there are no conflicts and the result doesn't
      // depend on whose edit wins.
      edit(sides[RandomBelow(2)]);
      edit(both);
    }
    ASSERT_TRUE(sides[0].Rebase(sides[1].Text()));
    // No client is added, so the order of the list is the same in both and can be compared as
    // well.
    EXPECT_EQ(test::Written(sides[0].Text()), test::Written(both.Text())) << base;
  }
}

}  // namespace
