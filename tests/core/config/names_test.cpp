#include "core/config/names.h"

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "core/config/users.h"

namespace {

using core::Owners;
using testing::ElementsAre;

// Clients by email, each with the id of his traffic row and, as id, his credential.
struct Client {
  const char* Email;
  std::int64_t Row;
  const char* Id = "U";
};

class NamesTest : public testing::Test {
 protected:
  static core::Config Stored(const std::vector<Client>& clients, const std::vector<std::string>& ruled = {},
                             const std::vector<std::string>& accounts = {}) {
    core::Config config;
    json::array entries, users;
    core::People people;
    for (const Client& client : clients) {
      entries.push_back({{"email", client.Email}, {"id", client.Id}});
      people[client.Email] = client.Row;
    }
    for (const std::string& account : accounts) users.push_back({{"user", account}, {"pass", "x"}});
    config.InboundConfigs = {
        {.Protocol = "vless", .Settings = {CompactJson({{"clients", entries}})}, .Tag = "in-1"},
        {.Protocol = "socks", .Settings = {CompactJson({{"accounts", users}})}, .Tag = "in-2"}};
    config.RouterConfig = {CompactJson({{"rules", json::array{{{"user", json::value_from(ruled)}}}}})};
    config.People = std::make_shared<const core::People>(std::move(people));
    return config;
  }

  // Returns the names of the clients and those in the rule: "ann bob | ann".
  static std::string Written(const core::Config& config) {
    std::vector<std::string> names;
    for (const core::InboundConfig& inbound : config.InboundConfigs)
      if (!core::HasAccounts(inbound))
        core::VisitUsers(inbound, [&](const std::string& name, auto) { names.push_back(name); });
    return Join(names, " ") + " | " + Join(core::UsersInRules(config.RouterConfig), " ");
  }

  // Takes what is stored into the core. What is written back for people must be what was stored.
  std::string InCore(const core::Config& stored) {
    const core::Config config = names_.InCore(stored, [this](auto&, const json::object& client) {
      return FindText(client, "id") == "left" ? formerName_ : "";
    });
    EXPECT_EQ(Written(names_.Today(config)), Written(stored));
    return Written(config);
  }

  std::string formerName_;
  core::Names names_;
};

TEST_F(NamesTest, NobodyGetsTheNameOfAnother) {
  EXPECT_EQ(InCore(Stored({{"ann", 7}, {"bob", 8}}, {"ann"})), "ann bob | ann");
  EXPECT_EQ(InCore(Stored({{"anna", 7}, {"bob", 8}}, {"anna"})), "ann bob | ann") << "renamed";
  EXPECT_EQ(InCore(Stored({{"anna", 7}, {"ann", 9}}, {"anna", "ann"})), "ann ann~2 | ann ann~2");
  EXPECT_EQ(InCore(Stored({{"ann", 10}, {"bob", 11}})), "ann~3 bob~2 | ") << "deleted and made anew";
  EXPECT_EQ(names_.PayerOf("ann"), 7);
  EXPECT_EQ(names_.PayerOf("ann~3"), 10);
  EXPECT_EQ(names_.PayerOf("eve"), std::nullopt);
  EXPECT_EQ(names_.EmailOf("ann~3"), "ann");
  EXPECT_EQ(names_.EmailOf("ann~2"), "") << "he would be taken for the ann of today";
  EXPECT_EQ(names_.EmailOf("ann"), "anna");
}

TEST_F(NamesTest, WhoeverCallsHimByHisEarlierEmailMeansHim) {
  names_.Join("ann", 7, "");
  for (const char* email : {"anna", "hanna"}) EXPECT_EQ(names_.Join(email, 7, ""), "ann");
  for (const char* email : {"ann", "anna", "hanna"}) EXPECT_EQ(names_.Of(email), "ann") << email;
  names_.Join("anna", 8, "");
  EXPECT_EQ(names_.Of("anna"), "anna");
  EXPECT_EQ(names_.Join("ann", 7, ""), "ann");
  EXPECT_EQ(names_.EmailOf("ann"), "ann");
}

TEST_F(NamesTest, AreFreeInAllProtocols) {
  InCore(Stored({{"Ann", 1}, {"bob", 2}, {"eve~2", 3}, {"Ö", 4}}, {"bob~2"}, {"Account"}));
  const std::pair<std::string, const char*> joining[] = {
      {"ann", "ann~2"}, {"BOB", "BOB~3"},         {"eve", "eve"}, {"EVE", "EVE~3"},
      {"ö", "ö~2"},     {"Account", "Account~2"}, {"new", "new"}};
  std::int64_t row = 10;
  for (const auto& [email, name] : joining) EXPECT_EQ(names_.Join(email, ++row, ""), name);
}

TEST_F(NamesTest, AnAccountKeepsItsNameAndPaysForNobody) {
  EXPECT_EQ(InCore(Stored({{"ann", 7}}, {"ann"}, {"ann"})), "ann~2 | ann ann~2");
  EXPECT_EQ(names_.PayerOf("ann"), Owners::Nobody);
  EXPECT_EQ(InCore(Stored({{"ann", 7}, {"bob", 8}})), "ann~2 bob | ");
  EXPECT_EQ(InCore(Stored({{"ann", 7}, {"bob", 8}}, {}, {"bob"})), "ann~2 bob~2 | ") << "made later";
}

// His app may have a connection open, on which it opens new ones under that name.
TEST_F(NamesTest, WhoeverReturnsWithACredentialGetsItsNameAndPaysFromTheNextReadingOn) {
  InCore(Stored({{"ann", 7}}));
  formerName_ = "ann";
  EXPECT_EQ(InCore(Stored({{"anna", 9, "left"}, {"ann", 10}})), "ann ann~2 | ");
  EXPECT_TRUE(names_.AreWaiting());
  EXPECT_EQ(names_.PayerOf("ann"), 7);
  names_.HandOver();
  EXPECT_EQ(names_.PayerOf("ann"), 9);
  EXPECT_FALSE(names_.AreWaiting());
}

TEST_F(NamesTest, RulesMeanWhoeverIsCalledSo) {
  InCore(Stored({{"ann", 7}, {"bob", 8}}, {"ann", "bob", "eve"}));
  EXPECT_TRUE(names_.FitRules());
  names_.Join("anna", 7, "");
  EXPECT_FALSE(names_.FitRules()) << "the rule would still find her";
  EXPECT_EQ(InCore(Stored({{"anna", 7}, {"bob", 8}}, {"ann", "bob", "eve"})), "ann bob | ann~2 bob eve");
  EXPECT_EQ(names_.Join("ann~2", 9, ""), "ann~2~2");
  EXPECT_EQ(names_.Join("ann", 10, ""), "ann~2");
  names_.Join("eve", 11, "");
  EXPECT_TRUE(names_.FitRules()) << "they were expected";
  names_.Join("eve", 12, "bob");
  EXPECT_FALSE(names_.FitRules());
}

TEST_F(NamesTest, PatternsInRulesFindPeopleByTheirEmails) {
  const auto stored = [](const std::vector<Client>& clients) {
    return Stored(clients, {"regexp:^ann$", "regexp:^bad", "regexp:("});
  };
  EXPECT_EQ(InCore(stored({{"ann", 7}, {"bob", 8}})), "ann bob | regexp:^ann$ regexp:^bad regexp:(");
  EXPECT_THAT(InCore(stored({{"bad.bob", 8}})), testing::StartsWith("bad.bob | "));
  EXPECT_THAT(InCore(stored({{"ann", 9}})), testing::StartsWith("ann | "));
  EXPECT_EQ(names_.PayerOf("ann"), 7);
  names_.HandOver();
  EXPECT_EQ(names_.PayerOf("ann"), 9);
}

}  // namespace
