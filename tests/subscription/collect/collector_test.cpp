/*
 * Runs the collector on a test database and checks what a subscription holds: endpoints, names,
 * the usage line, the info entry and external links. Tests store inbounds, clients and hosts,
 * often change rows with Execute, and collect again; offers and names flatten the Content into
 * texts that are easy to compare. Inbounds added without a port are expected at 1001, 1002 and so
 * on, in the order of their creation, so adding one in the middle of a test shifts the expected
 * ports.
 */
#include "subscription/collect/collector.h"

#include <gmock/gmock.h>

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "db/record.h"
#include "model/clients/shared.h"
#include "model/node.h"
#include "net/own_hosts.h"
#include "store/traffic/calendars.h"
#include "subscription/subscription_fixture.h"
#include "support/http_server.h"
#include "support/json.h"

namespace subscription {
namespace {

using testing::ElementsAre;
using Texts = std::vector<std::string>;

// The type is 64 bits wide because products such as 10 * gib exceed 32 bits.
constexpr std::int64_t gib = 1 << 30;
constexpr UnixMs day = 86'400'000;

// Returns "email address:port" for each endpoint.
Texts offers(const Content& content) {
  Texts texts;
  for (const Entry& entry : content.Entries)
    for (const Endpoint& endpoint : entry.Endpoints)
      texts.push_back(
          fmt::format("{} {}:{}", entry.Client.Email, endpoint.Address, endpoint.Port.value_or(0)));
  return texts;
}

// Asks for the names in the order of delivery, which matters because the first one may differ from
// the rest. The content is a copy, so these calls leave the caller's Names untouched.
Texts names(Content content) {
  Texts texts;
  for (const Entry& entry : content.Entries)
    for (const Endpoint& endpoint : entry.Endpoints)
      texts.push_back(content.Names.EndpointRemark(entry, endpoint, "tcp"));
  return texts;
}

class CollectorTest : public test::SubscriptionTest {
 protected:
  std::int64_t vless(Inbound inbound = {}) {
    inbound.Protocol = "vless";
    return AddInbound(std::move(inbound));
  }

  // Writes the rows directly. The client must exist already, since its ID is looked up by email.
  // The loop copies each link in order to set that ID.
  void setLinks(const std::string& email, const std::vector<ClientExternalLink>& links) {
    const auto id = Database().Query<std::int64_t>("SELECT id FROM clients WHERE email = ?", email)->at(0);
    for (ClientExternalLink link : links) {
      link.ClientId = id;
      ASSERT_TRUE(db::Insert(Database(), link));
    }
  }
};

TEST_P(CollectorTest, ListsEnabledInboundsInOrderAndCountsExcludedOnes) {
  // The first inbound gets port 1001 but a higher sort index, so the second one, at 1002, is
  // expected before it.
  const auto last = vless({.SubSortIndex = 5}), first = vless(), off = vless();
  const auto excluded = vless({.ExcludeFromSub = true});
  AddClient({.Email = "bob", .TotalGB = 10 * gib}, {first, last, off});
  AddClient({.Email = "ann", .TotalGB = 5 * gib}, {first});
  AddClient({.Email = "quiet", .TotalGB = gib}, {excluded});
  AddClient({.Email = "stranger", .SubID = "other"}, {first});
  ASSERT_TRUE(Wings().Changes.Inbounds.SetInboundEnable(off, false));
  // Bob, ann and quiet share the subscription, so the sums are 3 * 1 up, 3 * 20 down and 10 + 5 +
  // 1 = 16 GiB. Quiet counts although its inbound is excluded and offers nothing. The stranger has
  // another subscription and doesn't count.
  Execute("UPDATE client_traffics SET up = 1, down = 20, last_online = id");

  const Content content = Collect();
  EXPECT_THAT(offers(content),
              ElementsAre("bob panel.example:1002", "ann panel.example:1002", "bob panel.example:1001"));
  EXPECT_EQ(content.Userinfo, fmt::format("upload=3; download=60; total={}; expire=0", 16 * gib));
  EXPECT_EQ(content.Owner.Email, "bob");
  EXPECT_TRUE(content.Traffic.Enable);
  EXPECT_GT(content.LastOnline, 0);
}

TEST_P(CollectorTest, KnowsNoSubscriptionUnderHostileIds) {
  AddClient({.Email = "ann"}, {vless()});
  // Now a client with an empty ID is stored, so a plain search for "" would find it.
  Execute("UPDATE clients SET sub_id = ''");
  // Besides the empty ID these are an SQL wildcard, a quote that would end a literal, an embedded
  // zero byte, which needs the explicit length, and invalid UTF-8. Each must be answered as
  // unknown, not as an error.
  for (const std::string& id : Texts{"", "%", "' OR 1=1 --", std::string("a\0b", 3), "\xff\xfe"}) {
    const auto content = Wings().Subscriptions.Collector.Collect({.SubId = id});
    ASSERT_TRUE(content) << content.error().Text;
    EXPECT_FALSE(content->Exists);
  }
}

TEST_P(CollectorTest, ChoosesTheAddress) {
  const auto id = vless();
  AddClient({.Email = "ann"}, {id});
  const auto node = db::Insert(Database(), Node{.Name = "n", .Address = "node.example"}).value();
  const std::string own = net::OwnAddress();
  // A blank custom address counts as none, and " own.example " is trimmed. Listen addresses that
  // no app could reach, such as ::1 or a socket path, are passed over even if the strategy is
  // "listen": the node's address is used, or else the requested host.
  const struct {
    const char *Listen, *Strategy, *Custom;
    bool OnNode;
    const char *Domain, *Host, *Expected;
  } cases[] = {
      {"", "node", "", false, "", "panel.example", "panel.example"},
      {"0.0.0.0", "custom", " ", false, "sub.example", "panel.example", "sub.example"},
      {"", "node", "", false, "", "127.0.0.1", "its own"},
      {"::", "node", "", false, "", "localhost", "its own"},
      {"", "node", "", false, "", "backend", "its own"},
      {"", "node", "", false, "", "192.168.0.7", "192.168.0.7"},
      {"10.0.0.7", "node", "", false, "sub.example", "panel.example", "10.0.0.7"},
      {"10.0.0.7", "node", "", true, "", "panel.example", "node.example"},
      {"10.0.0.7", "listen", "", true, "", "panel.example", "10.0.0.7"},
      {"::1", "listen", "", true, "", "panel.example", "node.example"},
      {"/run/in.sock", "listen", "", false, "", "panel.example", "panel.example"},
      {"10.0.0.7", "custom", " own.example ", true, "", "panel.example", "own.example"},
  };
  for (const auto& one : cases) {
    // Each case writes all four columns and the domain anew, so nothing is left over from the case
    // before it.
    Execute(
        fmt::format("UPDATE inbounds SET listen = '{}', share_addr_strategy = '{}', share_addr = '{}', "
                    "node_id = {}",
                    one.Listen, one.Strategy, one.Custom, one.OnNode ? std::to_string(node) : "NULL"));
    Set("subDomain", one.Domain);
    // "its own" stands for the address of the machine that runs the test. If none was found, the
    // requested host is expected unchanged.
    const std::string expected = one.Expected == std::string("its own") && !own.empty() ? own : one.Expected;
    EXPECT_EQ(Wings().Subscriptions.Collector.Collect({"sub", one.Host})->Entries.at(0).Address,
              expected == "its own" ? one.Host : expected);
  }
}

// Behind a proxy the requested host may be a loopback, private or single-label name that is
// useless to apps. The host of subURI is then used, without its scheme, port and path. Without
// subURI, the private address in the cases above is kept.
TEST_P(CollectorTest, AProxyThatHidesTheHostDoesNotGiveItsOwnNameAway) {
  AddClient({.Email = "ann"}, {vless()});
  Set("subURI", "https://subs.example:8443/other/");
  for (const char* host : {"localhost", "127.0.0.1", "sub_backend", "10.0.0.5", "::1"})
    EXPECT_EQ(Wings().Subscriptions.Collector.Collect({"sub", host})->Entries.at(0).Address, "subs.example")
        << host;
}

// The child is offered at the port of a master: 443 while the first is enabled, 444 once only the
// second is, and nowhere when both are off.
TEST_P(CollectorTest, AFallbackLeavesWithItsMaster) {
  const auto master = vless({.Port = 443}), second = vless({.Port = 444});
  const auto child = vless({.Listen = "127.0.0.1"});
  AddClient({.Email = "ann"}, {child});
  ASSERT_TRUE(Wings().Changes.Inbounds.SetFallbacks(master, {{.ChildId = child}}));
  ASSERT_TRUE(Wings().Changes.Inbounds.SetFallbacks(second, {{.ChildId = child}}));
  EXPECT_THAT(offers(Collect()), ElementsAre("ann panel.example:443"));
  ASSERT_TRUE(Wings().Changes.Inbounds.SetInboundEnable(master, false));
  EXPECT_THAT(offers(Collect()), ElementsAre("ann panel.example:444"));
  ASSERT_TRUE(Wings().Changes.Inbounds.SetInboundEnable(second, false));
  EXPECT_FALSE(Collect().Exists);
  ASSERT_TRUE(Wings().Changes.Inbounds.DelInbound(second));
  ASSERT_TRUE(Wings().Changes.Inbounds.DelInbound(master));
  EXPECT_FALSE(Collect().Exists);
}

TEST_P(CollectorTest, InternationalNamesAreHandedOutInAscii) {
  const auto id = vless();
  AddClient({.Email = "ann"}, {id});
  // Each label with letters beyond ASCII gets its "xn--" form, in the address as well as in the
  // SNI. The label "example" stays as it is.
  AddHost({.InboundId = id, .Address = "пример.рф"}, {.Sni = "bücher.example"});
  const Endpoint endpoint = Collect().Entries.at(0).Endpoints.at(0);
  EXPECT_EQ(endpoint.Address, "xn--e1afmkfd.xn--p1ai");
  EXPECT_EQ(endpoint.Sni, "xn--bcher-kva.example");
}

TEST_P(CollectorTest, ShowsAFallbackAsItsMaster) {
  // The first two inbounds must not be taken for masters: this one falls back to another socket,
  // and the next names "@inner" but runs on a node, where that socket isn't the one of byList.
  vless({.Port = 8443, .Settings = {R"({"fallbacks":[{"dest":"@another"}]})"}});
  const std::int64_t elsewhere = db::Insert(Database(), Node{.Name = "n", .Address = "node.example"}).value();
  const auto stranger = vless({.Port = 8444});
  Execute(fmt::format(
      R"(UPDATE inbounds SET node_id = {}, settings = '{{"fallbacks":[{{"dest":"@inner"}}]}}' WHERE id = {})",
      elsewhere, stranger));
  const auto master = vless({.Port = 443});
  const auto byRow =
      vless({.Listen = "127.0.0.1", .StreamSettings = {R"({"network":"ws","security":"none"})"}});
  const auto byList = vless({.Listen = "@inner"});
  AddClient({.Email = "ann"}, {byRow, byList});
  EXPECT_THAT(offers(Collect()), ElementsAre("ann panel.example:1001", testing::_));

  // A stored fallback row moves only the inbound that it names to port 443. The other one has no
  // link to the master yet.
  ASSERT_TRUE(Wings().Changes.Inbounds.SetFallbacks(master, {{.ChildId = byRow}}));
  EXPECT_THAT(offers(Collect()), ElementsAre("ann panel.example:443", testing::Not("ann panel.example:443")));

  // Now the master's own settings name "@inner", which makes it the master of byList without a
  // row. The new stream settings provide the values checked below.
  Execute(R"(UPDATE inbounds SET settings = '{"fallbacks":[{"dest":"@inner"}]}', stream_settings =
             '{"network":"tcp","security":"tls","tlsSettings":{"serverName":"m"},
               "finalmask":{"tcp":[{"type":"sudoku"}]}}' WHERE port = 443)");
  const Content content = Collect();
  EXPECT_THAT(offers(content), ElementsAre("ann panel.example:443", "ann panel.example:443"));
  // The first entry is that of byRow. Its network, ws, is its own because that is spoken behind
  // the master, while security, tlsSettings and finalmask come from the master, which apps connect
  // to.
  EXPECT_EQ(SortedJson(content.Entries.at(0).Inbound->Stream),
            R"({"finalmask":{"tcp":[{"type":"sudoku"}]},"network":"ws","security":"tls",)"
            R"("tlsSettings":{"serverName":"m"}})");
}

TEST_P(CollectorTest, HostRulesNarrowOnlyTheirOwnInbound) {
  const auto a = vless(), b = vless();
  const auto a1 = AddHost({.InboundId = a, .Address = "a1"}), a2 = AddHost({.InboundId = a, .Address = "a2"});
  const auto off = AddHost({.InboundId = a, .Address = "off"}, {.IsDisabled = true});
  const auto noLinks = AddHost({.InboundId = a, .Address = "json"}, {.ExcludeFromSubTypes = {"raw"}});
  // This host has a port but no address, so the offer keeps panel.example. It belongs to the other
  // inbound and should survive rules that concern only the first.
  AddHost({.InboundId = b}, {.Port = 8443});
  // Host 90 is thus known as a deleted host of the first inbound, while nothing is stored about
  // 91. A rule for 90 alone still hides that inbound and leaves the other one, but a rule for 91
  // alone hides both.
  ASSERT_TRUE(db::Insert(Database(), HostTombstone{.HostId = 90, .InboundId = a}));
  AddClient({.Email = "ann"}, {a, b});

  const std::string onB = "ann panel.example:8443";
  // Rules also set the order: {a2, a1, a2, 0} gives a2 before a1, with the repeated ID and the
  // zero ignored. Rules that leave only a disabled host, or one withheld from this format, show
  // nothing of the first inbound and mark the client as hidden.
  const struct {
    std::vector<std::int64_t> Rules;
    Texts Expected;
    bool IsHidden;
  } cases[] = {
      {{}, {"ann a1:1001", "ann a2:1001", onB}, false},
      {{a2, a1, a2, 0}, {"ann a2:1001", "ann a1:1001", onB}, false},
      {{a1, 90, 91}, {"ann a1:1001", onB}, false},
      {{off, noLinks}, {onB}, true},
      {{90}, {onB}, true},
      {{91}, {}, true},
  };
  for (const auto& one : cases) {
    Execute(
        fmt::format("UPDATE clients SET client_host_rule_ids = '{}'", EncodeClientHostRuleIds(one.Rules)));
    const Content content = Collect();
    EXPECT_EQ(offers(content), one.Expected);
    EXPECT_EQ(content.HasHiddenClient, one.IsHidden);
    EXPECT_EQ(offers(Wings().Subscriptions.Collector.OfClient("panel.example", "ann").value()), one.Expected);
  }
  // A JSON null means no rules. The host that was withheld from "raw" then appears in the JSON
  // format.
  Execute("UPDATE clients SET client_host_rule_ids = 'null'");
  EXPECT_THAT(offers(Collect(Format::Json)), testing::Contains("ann json:1001"));
}

TEST_P(CollectorTest, HostsFirstOrdersByGroupAndKeepsEachClientsEndpoints) {
  const auto plain = vless(), a = vless(), b = vless();
  // The sort orders differ within a group on purpose: "early" has 7 on one inbound and 1 on the
  // other, "late" has 2 on both. By inbound, late therefore comes before early on the first, and
  // after it on the second.
  AddHost({.GroupId = "late", .InboundId = a, .Address = "late"}, {.SortOrder = 2});
  const auto lateOnB = AddHost({.GroupId = "late", .InboundId = b, .Address = "late"}, {.SortOrder = 2});
  AddHost({.GroupId = "early", .InboundId = a, .Address = "early"}, {.SortOrder = 7});
  AddHost({.GroupId = "early", .InboundId = b, .Address = "early"}, {.SortOrder = 1});
  // Bob's rule allows him only the late host of the last inbound, so he must appear exactly once
  // in either mode.
  AddClient({.ClientHostRuleIds = {{lateOnB}}, .Email = "bob"}, {b});
  AddClient({.Email = "ann"}, {plain, a, b});

  EXPECT_THAT(offers(Collect()), ElementsAre("ann panel.example:1001", "ann late:1002", "ann early:1002",
                                             "bob late:1003", "ann early:1003", "ann late:1003"));
  Set("subHostSortMode", "hosts-first");
  // The group with the lowest order comes first, so early goes ahead with 1 against 2. Within a
  // group the order of inbounds and clients stays, which is why 1002 precedes 1003 despite its 7.
  // The inbound without hosts comes last.
  EXPECT_THAT(offers(Collect()), ElementsAre("ann early:1002", "ann early:1003", "ann late:1002",
                                             "bob late:1003", "ann late:1003", "ann panel.example:1001"));
}

TEST_P(CollectorTest, OnlyTheFirstNameOfABodyShowsTheUsage) {
  // A braced list is evaluated from left to right, so "one" is stored first. The host added at the
  // end relies on that by using ID 1.
  AddClient({.Email = "ann", .TotalGB = gib, .ExpiryTime = Now + 3 * day},
            {vless({.Remark = "one"}), vless({.Remark = "two"})});
  // The second name loses the email along with the usage. For a reader the email is in both names
  // and the usage in neither.
  EXPECT_THAT(names(Collect()), ElementsAre("one-ann|📊1.00GB|⏳3D", "two"));
  EXPECT_THAT(names(Collect(Format::Links, Audience::Reader)), ElementsAre("one-ann", "two-ann"));
  Set("subShowIdentityOnAllLinks", "true");
  EXPECT_THAT(names(Collect()), ElementsAre("one-ann|📊1.00GB|⏳3D", "two-ann"));
  // With the info entry turned on, the usage has a place of its own and leaves the first name.
  Set("subInfoNodeEnable", "true");
  EXPECT_THAT(names(Collect()), ElementsAre("one-ann", "two-ann"));
  // A blank template is not the same as an empty one: the blank leaves only the remark, and the
  // empty one brings back the default with the email.
  Set("remarkTemplate", " ");
  EXPECT_THAT(names(Collect()), ElementsAre("one", "two"));
  Set("remarkTemplate", "");
  AddHost({.InboundId = 1}, {.Remark = "cdn"});
  EXPECT_THAT(names(Collect()), ElementsAre("one-cdn-ann", "two-ann"));
}

TEST_P(CollectorTest, TheInfoEntryTellsTheState) {
  AddClient({.Email = "ann", .TotalGB = gib, .ExpiryTime = Now + 2 * day}, {vless()});
  EXPECT_EQ(Collect().Info.Is, InfoEntry::None);
  Set("subInfoNodeEnable", "true");
  EXPECT_EQ(Collect().Info.Name, "ann|📊1.00GB|⏳2D");
  EXPECT_EQ(Collect(Format::Links, Audience::Reader).Info.Is, InfoEntry::None);

  // Usage that equals the limit already counts as depleted.
  Execute("UPDATE client_traffics SET up = total");
  EXPECT_EQ(Collect().Info.Name, "🚫 ann | Traffic Depleted | 1.00GB/1.00GB");
  // The clock now stands exactly at the expiry time, which counts as expired. The traffic is still
  // used up as well, so this also shows that expiry takes precedence.
  Now += 2 * day;
  Set("subExpiredTemplate", "{{COMMENT}}");
  // The client has no comment, so the template yields nothing and the name falls back to
  // "Expired".
  EXPECT_EQ(Collect().Info.Is, InfoEntry::Expired);
  EXPECT_EQ(Collect().Info.Name, "Expired");
  Set("subExpiredTemplate", "{{STATUS}}");
  // A client that was switched off reads "disabled" even after its expiry. Once the traffic row
  // records that expiry ended it, the status is "expired" again.
  Execute("UPDATE clients SET enable = FALSE");
  EXPECT_EQ(Collect().Info.Name, "disabled");
  Execute("UPDATE client_traffics SET enable = FALSE, ended_by = 'expiry'");
  EXPECT_EQ(Collect().Info.Name, "expired");
}

TEST_P(CollectorTest, SumsLimitsOnlyWhereAllClientsAgree) {
  const auto id = vless();
  AddClient({.Email = "ann"}, {id});
  AddClient({.Email = "bob"}, {id});
  Set("timeLocation", "UTC");
  Set("subCalendarExpireInclusive", "true");
  // Midnight UTC at the start of the month, so that with reset day 1 the expiry falls exactly on a
  // reset.
  constexpr UnixMs february = 1'769'904'000'000;
  // One client without a limit makes the total 0, and different expiry times make the expiry 0.
  // Times are cut to whole seconds, so 5999 gives 5. A negative expiry is a duration that counts
  // from now.
  const struct {
    std::int64_t Totals[2];
    UnixMs Expiries[2];
    int ResetDay;
    std::string Expected;
  } cases[] = {
      {{10, 0}, {5000, 6000}, 0, "total=0; expire=0"},
      {{10, 5}, {5999, 5999}, 0, "total=15; expire=5"},
      {{0, 0}, {-day, -day}, 1, fmt::format("total=0; expire={}", (Now + day) / 1000)},
      {{0, 0}, {february, february}, 1, "total=0; expire=1769903999"},
      {{0, 0}, {february + 1, february + 1}, 1, "total=0; expire=1769904000"},
      {{0, 0}, {february, february}, 15, "total=0; expire=1769904000"},
  };
  for (const auto& one : cases) {
    for (const int i : {0, 1})
      Execute(fmt::format("UPDATE client_traffics SET total = {}, expiry_time = {} WHERE email = '{}'",
                          one.Totals[i], one.Expiries[i], i ? "bob" : "ann"));
    Execute(fmt::format("UPDATE clients SET reset_day = {}", one.ResetDay));
    EXPECT_EQ(Collect().Userinfo, "upload=0; download=0; " + one.Expected);
  }
}

TEST_P(CollectorTest, OnANodeDaysAreThoseOfThePanelThatManagesTheClient) {
  // In New York this moment still belongs to the day before, so the printed date shows which
  // calendar was used.
  constexpr UnixMs midnight = 1'769'891'400'000;  // the 1st of February in Tehran
  Set("timeLocation", "America/New_York");
  Set("remarkTemplate", "{{EXPIRE_DATE}}");
  const auto own = vless(), managed = vless();
  const auto seenOn = [&](const char* email, const std::vector<std::int64_t>& inboundIds) {
    // Only one client may remain, because the first name of the content is the one that is read.
    Execute("DELETE FROM clients");
    AddClient({.Email = email, .ExpiryTime = midnight}, inboundIds);
    const Content content = Collect();
    return names(content).at(0) + " " + content.Zone.Name();
  };
  // Stores the master's time zone for the managed inbound only. The other inbound stays with the
  // panel's own zone.
  const auto take = [&](store::Write& write) {
    return store::TakeCalendar(write, Wings().Storage.Settings,
                               {.MasterGuid = "master", .TimeZone = "Asia/Tehran", .Inbounds = {managed}});
  };
  ASSERT_TRUE(Wings().Storage.Writer.Run(take));
  EXPECT_EQ(seenOn("ann", {own}), "2026-01-31 America/New_York");
  // One managed inbound is enough: bob is on both, and his dates follow the master.
  EXPECT_EQ(seenOn("bob", {own, managed}), "2026-02-01 Asia/Tehran");
}

TEST_P(CollectorTest, AChangedClientIsInTheNextFetchAndOnlyATunnelIsReadAgain) {
  const RawJson settings{
      fmt::format(R"({{"secretKey":"{}","clients":[]}})", GenerateWireguardKeypair().PrivateKey)};
  const auto plain = vless(), one = AddInbound({.Protocol = "wireguard", .Settings = settings});
  const auto two = AddInbound({.Protocol = "wireguard", .Settings = settings});
  // The same client has another address in each tunnel, so the two entries show whether addresses
  // get mixed up.
  AddClient({.AllowedIPsByInbound = {{one, {"10.1.0.2/32"}}, {two, {"10.2.0.2/32"}}}, .Email = "ann"},
            {plain, one, two});
  const Content before = Collect();
  EXPECT_THAT(before.Entries.at(1).Client.AllowedIPs, ElementsAre("10.1.0.2/32"));
  EXPECT_THAT(before.Entries.at(2).Client.AllowedIPs, ElementsAre("10.2.0.2/32"));
  EXPECT_NE(before.Entries.at(1).Inbound->PublicKey, "");

  AddClient({.Email = "bob"}, {plain, one});
  const Content after = Collect();
  // Two clients on the first inbound, two on the second and one on the third make five entries, so
  // index 3 is bob in the first tunnel.
  ASSERT_EQ(after.Entries.size(), 5);
  // This compares pointers: the plain inbound must be the very same object, which shows that it
  // wasn't read again for the new client.
  EXPECT_EQ(after.Entries[0].Inbound, before.Entries[0].Inbound);
  EXPECT_NE(after.Entries[3].Client.PrivateKey, "");

  // Another process changes the database.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 77 WHERE id = ?", plain));
  // The direct write doesn't pass through the panel's changes, so the new port is expected only
  // after the clock has moved on by a minute.
  Now += 60'000;
  EXPECT_EQ(offers(Collect()).front(), "ann panel.example:77");
}

TEST_P(CollectorTest, ATunnelHasValuesOfItsOwnForEachClient) {
  const std::set<std::string_view> unneeded{"flow", "allowedIPsByInbound", "forwardedPorts"};  // by apps
  // These values stand in the tunnel's settings, and the collected client must show them rather
  // than those of its own row. The loop below goes through the fields of Client, so a new one of
  // this kind fails the test until it is given a value here.
  const json::object entry{{"email", "ann"},        {"privateKey", "own"},
                           {"publicKey", "own"},    {"allowedIPs", json::array{"10.9.0.2/32"}},
                           {"preSharedKey", "own"}, {"keepAlive", 7}};
  const auto tunnel = AddInbound({.Protocol = "wireguard"});
  AddClient({.Email = "ann"}, {tunnel});
  // This must follow AddClient, so that the entry replaces the clients that the settings held
  // until then.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?",
                                 CompactJson(json::object{{"clients", json::array{entry}}})));
  const json::value client = test::Json(ToJson(Collect().Entries.at(0).Client).Text);
  for (const Field& field : Client::Fields()) {
    if (KindOfValue(field.Json) != ClientValue::Own || unneeded.contains(field.Json)) continue;
    ASSERT_TRUE(entry.contains(field.Json)) << "Give ann a value for " << field.Json;
    EXPECT_EQ(At(client, field.Json), entry.at(field.Json)) << "TunnelIdentity lacks " << field.Json;
  }
}

TEST_P(CollectorTest, AFailedReadIsAnErrorAndIsNotCached) {
  AddClient({.Email = "ann"}, {vless()});
  // Makes a later step fail in each round, until a round finishes without reaching the failure. So
  // each read of the collector fails once, however many there are.
  for (int step = 0;; ++step) {
    // Without an empty cache, a round could succeed without reading the inbounds from the
    // database.
    Wings().Subscriptions.Inbounds.PurgeAll();
    FailAt(step);
    const bool succeeded = Wings().Subscriptions.Collector.Collect({"sub"}).has_value();
    if (!FailNoMore()) break;
    EXPECT_FALSE(succeeded) << step;
    // There is no purge in between, so a result cached from the failed read would show up here.
    EXPECT_EQ(Collect().Entries.size(), 1);
  }
}

TEST_P(CollectorTest, NamesExternalLinksAndWithholdsThoseOfInactiveClients) {
  test::HttpServer source;
  source.Serve("/list", "trojan://a@h:1#New%20York\ntrojan://b@h:2\n");
  const auto id = vless();
  AddClient({.Email = "ann"}, {id});
  AddClient({.Email = "late", .ExpiryTime = Now + day}, {id});
  // The subscription is stored first but sorted last by its index. Its first line keeps its own
  // name, decoded, and the second has none and takes the email; both get the prefix, which a
  // single link ignores. The disabled link is left out, as is the one that expires right now.
  setLinks("ann", {{.Kind = "subscription", .Value = source.Url("/list"), .NamePrefix = "x-", .SortIndex = 2},
                   {.Kind = "link", .Value = " vmess://eyJwcyI6IiBWICJ9 ", .NamePrefix = "unused"},
                   {.Kind = "link", .Value = "trojan://c@h:3#own", .Remark = " given "},
                   {.Kind = "link", .Value = "trojan://off@h:4", .Enable = false},
                   {.Kind = "link", .Value = "trojan://old@h:5", .ExpiryTime = Now}});
  setLinks("late", {{.Kind = "link", .Value = "trojan://d@h:6#late"}});
  const auto externalNames = [&] {
    Texts texts;
    for (const ExternalLink& link : Collect().External) texts.push_back(link.Name);
    return texts;
  };

  EXPECT_THAT(externalNames(), ElementsAre("V", "given", "x-New York", "x-ann", "late"));
  EXPECT_FALSE(Collect().HasInactiveLink);
  // Late expires at this moment, so its link is withheld and reported as inactive. Ann's links
  // don't depend on an inbound, so they remain and the subscription still exists when all inbounds
  // are off.
  Now += day;
  Execute("UPDATE inbounds SET enable = FALSE");
  EXPECT_THAT(externalNames(), ElementsAre("V", "given", "x-New York", "x-ann"));
  EXPECT_TRUE(Collect().HasInactiveLink);
  EXPECT_TRUE(Collect().Exists);
}

TEST_P(CollectorTest, ReadersGetTheLinksOfDisabledAndExcludedInboundsToo) {
  // Ann is on three inbounds at 1001 to 1003, of which the last belongs to another user.
  // OfInbounds for user 1 therefore stops at 1002 but includes bob, whose subscription differs,
  // while OfClient lists all three for ann alone.
  const auto off = vless({.UserId = 1}), excluded = vless({.UserId = 1, .ExcludeFromSub = true});
  AddClient({.Email = "ann"}, {off, excluded, vless({.UserId = 2})});
  AddClient({.Email = "bob", .SubID = "other"}, {off});
  ASSERT_TRUE(Wings().Changes.Inbounds.SetInboundEnable(off, false));
  const Collector& collector = Wings().Subscriptions.Collector;

  EXPECT_THAT(offers(collector.OfInbounds("h.example", 1).value()),
              ElementsAre("ann h.example:1001", "bob h.example:1001", "ann h.example:1002"));
  EXPECT_THAT(offers(collector.OfClient("h.example", "ann").value()),
              ElementsAre("ann h.example:1001", "ann h.example:1002", "ann h.example:1003"));
  // An unknown email is an error of its own kind and not an empty list, so callers can tell it
  // from a client without inbounds.
  EXPECT_TRUE(collector.OfClient("h", "nobody").error().Is(db::NotFound));
}

TEST_ON_BOTH_ENGINES(CollectorTest);

}  // namespace
}  // namespace subscription
