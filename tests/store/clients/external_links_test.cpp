/*
 * Checks how a client's external links are stored. Set hands a whole list to
 * SetExternalLinksByEmail within one write, and Get looks up the client's record id and reads the
 * rows back. The list replaces the former one, yet a link that stays keeps the result of its
 * latest fetch, and one bad entry leaves the old list as it was.
 */
#include "store/clients/external_links.h"

#include "base/json/json_members.h"
#include "store/clients_fixture.h"
#include "support/json.h"

namespace {

using test::Json;

class ExternalLinksTest : public test::ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    if (!IsSkipped()) AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}])");
  }
  std::string Set(const std::string& email, const std::vector<store::ExternalLinkInput>& links) {
    return Write([&](store::Write& write) { return store::SetExternalLinksByEmail(write, email, links); });
  }
  std::vector<ClientExternalLink> Get(const std::string& email) {
    return store::GetExternalLinksForRecord(Database(), Row(email).Id).value();
  }
};

TEST_P(ExternalLinksTest, AreReplacedAsAWhole) {
  // Texts are trimmed, an entry with a blank value is skipped, and a missing kind becomes "link".
  // The third entry therefore gets SortIndex 1, not 2.
  EXPECT_EQ(Set("a", {{.Value = " vless://1 ", .Remark = " r "},
                      {.Value = " "},
                      {.Kind = " subscription ", .Value = "HTTPS://example.org/x", .Enable = false}}),
            "");
  ASSERT_EQ(Get("a").size(), 2U);
  EXPECT_EQ(Get("a")[0].Kind + Get("a")[0].Value + Get("a")[0].Remark, "linkvless://1r");
  EXPECT_TRUE(Get("a")[0].Enable);
  EXPECT_EQ(Get("a")[1].Value, "HTTPS://example.org/x");
  EXPECT_FALSE(Get("a")[1].Enable);
  EXPECT_EQ(Get("a")[1].SortIndex, 1);

  // Marks the rows of both links, so that the checks below can tell a kept row state from a fresh
  // one.
  ASSERT_TRUE(
      Database().Execute("UPDATE client_external_links SET last_fetch_at = 5, last_fetch_error = 'e'"));
  const std::vector<store::ExternalLinkInput> next{{.Kind = "subscription", .Value = "HTTPS://example.org/x"},
                                                   {.Value = "vless://2"}};
  WriteDespiteFaults([&](store::Write& write) { return store::SetExternalLinksByEmail(write, "a", next); });
  EXPECT_EQ(Get("a")[0].LastFetchAt, 5);
  EXPECT_EQ(Get("a")[0].LastFetchError, "e");
  EXPECT_EQ(Get("a")[0].SortIndex, 0);
  EXPECT_EQ(Get("a")[1].LastFetchAt, 0);
  EXPECT_TRUE(Get("b").empty());
  EXPECT_EQ(Set("a", {}), "");
  EXPECT_TRUE(Get("a").empty());
}

TEST_P(ExternalLinksTest, KeepEveryValueThatIsSent) {
  store::ExternalLinkInput link;
  // Walks the field list so that a field added later is tested without a change here. Each text
  // gets its own JSON name, each flag is flipped and each number becomes Now, so a value that is
  // dropped on the way shows as a difference.
  for (const Field& field : store::ExternalLinkInput::Fields()) {
    const Member member = field.Of(&link);
    if (auto* text = std::get_if<std::string*>(&member)) **text = field.Json;
    if (auto* flag = std::get_if<bool*>(&member)) **flag = !**flag;
    if (auto* number = std::get_if<std::int64_t*>(&member)) **number = Now;
  }
  // Kind and Value are checked on writing, so the made-up texts have to give way to valid ones.
  link.Kind = "subscription";
  link.Value = "https://example.org/x";
  EXPECT_EQ(Set("a", {link}), "");
  const json::value sent = Json(ToJson(link).Text), stored = Json(ToJson(Get("a").at(0)).Text);
  for (const auto& [key, value] : sent.as_object()) EXPECT_EQ(At(stored, key), value) << key;
  // Fails when either type gains a field that the other lacks, so that whoever adds one decides
  // whether clients may send it.
  EXPECT_EQ(ClientExternalLink::Fields().size(), store::ExternalLinkInput::Fields().size() + 6)
      << "beside it are a row's ids, its place, its time and the latest fetch";
}

TEST_P(ExternalLinksTest, OneThatIsWrongStoresNone) {
  const store::ExternalLinkInput good{.Value = "vless://1"};
  EXPECT_EQ(Set("a", {good}), "");
  // Kinds are compared by case, so "Link" is unknown, whereas the scheme of a subscription may be
  // in capitals, as in the first test.
  const std::pair<store::ExternalLinkInput, const char*> cases[] = {
      {{.Value = "junk://x"}, "unsupported or invalid share link: junk://x\n"},
      {{.Value = "vless://a@b:port"}, "unsupported or invalid share link: vless://a@b:port\n"},
      {{.Kind = "subscription", .Value = "ftp://example.org"},
       "external subscription must be an http(s) URL: ftp://example.org\n"},
      {{.Kind = "subscription", .Value = "example.org"},
       "external subscription must be an http(s) URL: example.org\n"},
      {{.Kind = "Link", .Value = "vless://1"}, "unknown external link kind: Link\n"},
      {{.Value = "vless://1", .ExpiryTime = -1},
       "external link expiryTime must be 0 (never) or a future unix millisecond timestamp: -1\n"},
  };
  for (const auto& [link, error] : cases) EXPECT_EQ(Set("a", {{.Value = "vless://2"}, link}), error);
  EXPECT_EQ(Set(" ", {good}), "client email is required\n");
  EXPECT_EQ(Set("x", {good}), "record not found");
  EXPECT_EQ(Get("a")[0].Value, "vless://1");
}

TEST_ON_BOTH_ENGINES(ExternalLinksTest);

}  // namespace
