#include "outbounds/subscriptions/service.h"

#include <atomic>
#include <filesystem>
#include <thread>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "core/program/executable.h"
#include "support/own_network.h"
#include "support/small_server.h"
#include "support/standin_core.h"
#include "support/store_fixture.h"
#include "support/temporary_folder.h"

namespace outbounds {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

constexpr const char* id = "b831381d-6324-4d53-ad4f-8cda48b30811";

std::string vless(const std::string& host, const std::string& name, const std::string& more = "") {
  return fmt::format("vless://{}@{}.test:443?security=tls&sni=a{}#{}\n", id, host, more, name);
}

std::vector<std::string> tagsOf(std::span<const json::value> outbounds) {
  std::vector<std::string> tags;
  for (const json::value& outbound : outbounds) tags.emplace_back(FindText(outbound, "tag"));
  return tags;
}

class SubscriptionsTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    if (IsSkipped()) return;
    settings_.emplace(Database(), Writer(), Codec(), Environment());
    Service.emplace(Subscriptions::Sources{.Database = Database(),
                                           .Writer = Writer(),
                                           .Settings = *settings_,
                                           .Verdicts = Verdicts,
                                           .Http = Http,
                                           .Proxy = [this] { return Proxy; },
                                           .Through =
                                               [this](auto& tag, auto& work) {
                                                 Tried.push_back(tag);
                                                 work(tag == Alive ? ServerAsProxy() : DeadProxy);
                                               },
                                           .Now = TestClock()},
                    Subscriptions::Hooks{.NeedReconcile = [this] { ++Changes; }});
  }

  std::string Url() const { return fmt::format("http://127.0.0.1:{}/list?key=secret", server_.Port()); }

  OutboundSubscription Add(OutboundSubscription wanted = {}) {
    if (wanted.Url.empty()) wanted.Url = Url();
    wanted.AllowPrivate = true;
    return Service->Create({}, wanted).value();
  }

  // Returns the tags, or the error.
  std::vector<std::string> Refresh(std::int64_t subscription) {
    const auto outbounds = Service->Refresh({}, subscription);
    return outbounds ? tagsOf(*outbounds) : std::vector{outbounds.error().Text};
  }

  OutboundSubscription Row(std::int64_t subscription) {
    return store::GetOutboundSubscription(Database(), subscription).value();
  }

  std::string Body;
  std::string Status = "200 OK";
  std::string Headers;
  std::atomic<bool> IsCut = false;  // the connection closes in the middle of the body
  std::function<void()> WhileFetching = [] {};
  std::string Asked;
  int Changes = 0;

  // The way of the panel's requests, the outbound that works, and those that were tried instead.
  static constexpr const char* DeadProxy = "http://127.0.0.1:1";
  std::string ServerAsProxy() const { return fmt::format("http://127.0.0.1:{}", server_.Port()); }
  void LeaveBy(const std::string& outbound) {
    ASSERT_TRUE(settings_->SetString("panelOutbound", outbound));
    Proxy = DeadProxy;
  }
  std::string Proxy;
  std::string Alive;
  std::vector<std::string> Tried;

  const test::TemporaryFolder Folder;
  test::StandinCore Core{Folder / "bin"};
  const Environment Variables{{{"TOLVI_BIN_FOLDER", Folder / "bin"}, {"TOLVI_LOG_FOLDER", Folder / "log"}}};
  core::OutboundVerdicts Verdicts{Variables};
  const net::HttpClient Http;
  std::optional<Subscriptions> Service;

 private:
  std::optional<store::Settings> settings_;
  test::SmallServer server_{[this](test::Peer& peer) {
    while (auto request = peer.ReadRequest()) {
      Asked = *std::move(request);
      WhileFetching();
      const std::string answer = test::HttpAnswer(Body, Status, Headers);
      peer.Write(answer.substr(0, answer.size() - (IsCut ? 5 : 0)));
      if (IsCut) return;
    }
  }};
};

TEST_P(SubscriptionsTest, AListThatIsFetchedThroughItsOwnDeadServerTriesTheOthers) {
  const OutboundSubscription list = Add();
  Body = vless("one", "One") + vless("two", "Two") + vless("three", "Three");
  Refresh(list.Id);

  LeaveBy("sub1-one");
  Alive = "sub1-three";
  EXPECT_THAT(Refresh(list.Id), ElementsAre("sub1-one", "sub1-two", "sub1-three"));
  EXPECT_THAT(Tried, ElementsAre("sub1-two", "sub1-three"));

  Tried.clear();
  LeaveBy("another list's");
  EXPECT_THAT(Refresh(list.Id), ElementsAre(HasSubstr("127.0.0.1:1")));
  EXPECT_THAT(Tried, IsEmpty());
}

TEST_P(SubscriptionsTest, AListBecomesOutboundsOfTheCore) {
  const OutboundSubscription first = Add({.Remark = " mine ", .UpdateInterval = -1});
  EXPECT_EQ(first.TagPrefix, "sub1-");
  EXPECT_EQ(first.UpdateInterval, 600);
  EXPECT_THAT(Service->GetActive()->Last, IsEmpty());

  Body =
      Base64Encode(vless("one", "One") + "nonsense\n" + vless("two", "Two") +
                   "vless://broken-secret-id-that-is-much-too-long-for-one@a.test:443?security=tls#Bad%00\n"
                   "wg://yAnz5TF%2BlXXJte14tji3zlMNq%2Bhd2rYUIgJBgB3fBmk%3D@a.test:51820?publickey="
                   "bmXOC%2BF1FxEMF9dyiK2H5%2F1SUtzH0JuVo51h2wPfgyo%3D&address=10.0.0.2%2F32#Tunnel");
  EXPECT_THAT(Refresh(first.Id), ElementsAre("sub1-one", "sub1-two", "sub1-tunnel"));
  EXPECT_THAT(Asked, HasSubstr("\r\nUser-Agent: korvo-outbound-sub/1.0\r\n"));
  EXPECT_THAT(Asked, HasSubstr("\r\nX-HWID: "));
  EXPECT_EQ(Changes, 1);
  const OutboundSubscription row = Row(first.Id);
  EXPECT_THAT(row.LastError, StartsWith("dropped 1 outbound(s) the xray core rejects: Bad: "));
  EXPECT_THAT(row.LastError, Not(HasSubstr("secret")));
  EXPECT_EQ(row.LastUpdated, Now / 1000);

  const OutboundSubscription second = Add({.UserAgent = "other", .TagPrefix = "o", .Prepend = true});
  Body = vless("three", "Three");
  EXPECT_THAT(Refresh(second.Id), ElementsAre("o-three"));
  EXPECT_THAT(Asked, HasSubstr("\r\nUser-Agent: other\r\n"));
  const core::SubscriptionOutbounds active = Service->GetActive().value();
  EXPECT_THAT(tagsOf(active.First), ElementsAre("o-three"));
  EXPECT_THAT(tagsOf(active.Last), ElementsAre("sub1-one", "sub1-two", "sub1-tunnel"));

  const auto list = Service->List().value();
  EXPECT_EQ(list[0].OutboundCount, 3);
  EXPECT_EQ(list[0].LastFetchedOutbounds + list[0].LinkIdentities, "");
}

TEST_P(SubscriptionsTest, SwitchingOneOffReachesTheCore) {
  const std::int64_t subscription = Add().Id;
  Body = vless("one", "One");
  Refresh(subscription);
  OutboundSubscription row = Row(subscription);
  row.Enabled = false;
  const int before = Changes;
  ASSERT_TRUE(Service->Update({}, row));
  EXPECT_GT(Changes, before);
  EXPECT_THAT(Service->GetActive()->Last, IsEmpty());
}

TEST_P(SubscriptionsTest, AFailedFetchChangesOnlyTheLastError) {
  const std::int64_t subscription = Add().Id;
  Body = vless("one", "One");
  ASSERT_THAT(Refresh(subscription), ElementsAre("sub1-one"));
  OutboundSubscription before = Row(subscription);
  Changes = 0;

  const auto expect = [&](const testing::Matcher<std::string>& error) {
    const std::string told = Refresh(subscription).front();
    EXPECT_THAT(told, error);
    EXPECT_THAT(told, Not(HasSubstr("secret")));
    const OutboundSubscription after = Row(subscription);
    EXPECT_EQ(after.LastError, told);
    before.LastError = told;
    EXPECT_EQ(ToJson(after).Text, ToJson(before).Text);
    EXPECT_EQ(after.LinkIdentities, before.LinkIdentities);
  };
  Status = "204 No Content";
  Body = "";
  expect(StartsWith("http 204"));
  Status = "200 OK";
  Body = vless("two", "Two");
  IsCut = true;
  expect(Not(HasSubstr("http")));
  IsCut = false;
  Body = std::string((8 << 20) + 1, 'x');
  expect(StartsWith("outbound subscription response body exceeds size limit"));
  Body = "";
  Status = "302 Found";
  Headers = "Location: " + Url() + "\r\n";
  expect(StartsWith("stopped after 10 redirects"));
  Status = "200 OK";
  Headers = "";
  for (const char* page : {"", "<html>Too many requests</html>", "proxies:\n  - {name: a, type: vless}\n"}) {
    Body = page;
    expect(StartsWith("the answer holds no link that can be read"));
  }
  EXPECT_EQ(Changes, 0);
  EXPECT_THAT(tagsOf(Service->GetActive()->Last), ElementsAre("sub1-one"));
}

TEST_P(SubscriptionsTest, ACoreThatCantJudgeCostsNoOutbounds) {
  const std::int64_t subscription = Add().Id;
  Body = vless("one", "One");
  ASSERT_THAT(Refresh(subscription), ElementsAre("sub1-one"));
  const OutboundSubscription before = Row(subscription);

  Core.Give("test", {.Print = "fatal error: runtime: cannot allocate memory", .Status = 2, .Always = true});
  Body += vless("two", "Two");
  EXPECT_THAT(Refresh(subscription).front(), HasSubstr("cannot allocate memory"));
  EXPECT_EQ(Row(subscription).LastFetchedOutbounds, before.LastFetchedOutbounds);
  EXPECT_EQ(Row(subscription).LinkIdentities, before.LinkIdentities);

  std::filesystem::last_write_time(core::GetBinaryPath(Variables),
                                   std::filesystem::file_time_type::clock::now());
  Changes = 0;
  EXPECT_THAT(tagsOf(Service->GetActive()->Last), ElementsAre("sub1-one"));
  EXPECT_EQ(Changes, 1);  // to ask again
  Core.Forget("test");
  EXPECT_THAT(tagsOf(Service->GetActive()->Last), ElementsAre("sub1-one"));
  EXPECT_EQ(Changes, 1);
  EXPECT_THAT(Refresh(subscription), ElementsAre("sub1-one", "sub1-two"));
}

TEST_P(SubscriptionsTest, OfALongListOnlyWhatTheCoreGetsIsKept) {
  std::filesystem::remove(core::GetBinaryPath(Variables));  // which would take long to judge them
  const std::int64_t subscription = Add().Id;
  for (int i = 0; i < 5001; ++i) Body += vless("a" + std::to_string(i), "A");
  EXPECT_EQ(Refresh(subscription).size(), 5000);
  EXPECT_EQ(Row(subscription).LastError, "kept only the first 5000 outbounds");
}

TEST_P(SubscriptionsTest, ARedirectLeadsToNoPrivateAddress) {
  bool entered = false;
  std::thread([&] {
    entered = test::EnterOwnNetwork("203.0.113.5");
    if (!entered) return;
    const test::SmallServer site(
        [](test::Peer& peer) {
          while (peer.ReadRequest())
            peer.Write(test::HttpAnswer("", "302 Found", "Location: http://127.0.0.1:1/\r\n"));
        },
        std::nullopt, "203.0.113.5");
    const std::string url = fmt::format("http://203.0.113.5:{}/", site.Port());
    const std::int64_t subscription = Service->Create({}, {.Url = url})->Id;
    EXPECT_THAT(Refresh(subscription).front(), HasSubstr("private"));
    EXPECT_THAT(Row(subscription).LastError, HasSubstr("private"));
  }).join();
  if (!entered) GTEST_SKIP() << "needs the right to make a network";
  EXPECT_TRUE(Service->Create({}, {.Url = "http://127.0.0.1/"}).error().Is(BadSubscriptionUrl));
  EXPECT_EQ(Service->Create({}, {.Url = " "}).error().Text, "subscription URL is required\n");
  EXPECT_THAT(Service->Create({}, {.Url = "ftp://a.test"}).error().Text,
              StartsWith("invalid subscription URL: "));
}

TEST_P(SubscriptionsTest, AFetchUndoesNoChangeThatWasMadeMeanwhile) {
  Body = vless("one", "One");
  const std::int64_t moved = Add().Id, deleted = Add().Id, changed = Add().Id;
  WhileFetching = [&] {
    EXPECT_TRUE(Service->Move(moved, store::Toward::End));
    EXPECT_TRUE(Service->Update({}, {.Id = moved, .Remark = "new", .Url = Url(), .AllowPrivate = true}));
  };
  EXPECT_THAT(Refresh(moved), ElementsAre("sub1-one"));
  EXPECT_EQ(Row(moved).Remark, "new");
  EXPECT_EQ(Row(moved).Priority, 1);
  WhileFetching = [&] { EXPECT_TRUE(Service->Delete(deleted)); };
  EXPECT_THAT(Refresh(deleted).front(), StartsWith("the subscription was changed meanwhile"));
  WhileFetching = [&] {
    EXPECT_TRUE(Service->Update({}, {.Id = changed, .Url = "http://127.0.0.1/x", .AllowPrivate = true}));
  };
  EXPECT_THAT(Refresh(changed).front(), StartsWith("the subscription was changed meanwhile"));
  EXPECT_EQ(Row(changed).LastFetchedOutbounds, "");
  EXPECT_EQ(Service->List()->size(), 2);
}

TEST_P(SubscriptionsTest, OnlyWhatIsDueIsFetched) {
  Body = vless("one", "One");
  const std::int64_t often = Add({.UpdateInterval = 60}).Id;
  Add({.UpdateInterval = std::numeric_limits<std::int64_t>::max()});
  Add({.Enabled = false});
  EXPECT_EQ(Service->RefreshAllEnabled({}).value(), 2);
  EXPECT_EQ(Service->RefreshAllEnabled({}).value(), 0);
  Now += 60'000;
  Status = "500 Oops";
  EXPECT_EQ(Service->RefreshAllEnabled({}).value(), 0);
  EXPECT_EQ(Row(often).LastError, "http 500");
  Status = "200 OK";
  EXPECT_EQ(Service->RefreshAllEnabled({}).value(), 1);
}

TEST_P(SubscriptionsTest, APreviewStoresNothing) {
  Add();
  const auto before = test::Dump(Database());
  Body = vless("one", "One");
  EXPECT_THAT(tagsOf(Service->Preview({}, {.Url = Url(), .AllowPrivate = true}).value()),
              ElementsAre("sub2-one"));
  EXPECT_EQ(test::Dump(Database()).size(), before.size() + 1);  // the device's id was drawn
}

TEST_P(SubscriptionsTest, TheOrderIsTheOperators) {
  const auto order = [&] {
    std::vector<std::string> rows;
    const auto list = Service->List().value();
    for (const OutboundSubscription& row : list)
      rows.push_back(fmt::format("{}{}{}", row.Id, row.TagPrefix, row.Priority));
    return rows;
  };
  for (int i = 0; i < 3; ++i) Add();
  ASSERT_TRUE(Service->Delete(2));
  Add();
  EXPECT_THAT(order(), ElementsAre("1sub1-0", "3sub3-2", "4sub2-2"));
  ASSERT_TRUE(Service->Move(4, store::Toward::Start));
  EXPECT_THAT(order(), ElementsAre("1sub1-0", "4sub2-1", "3sub3-2"));
  ASSERT_TRUE(Service->Move(1, store::Toward::Start));
  EXPECT_EQ(Service->Move(9, store::Toward::Start).error().Text, "subscription not found\n");
  ASSERT_TRUE(Service->Update({}, {.Id = 4, .Url = Url(), .AllowPrivate = true}));
  EXPECT_THAT(order(), ElementsAre("1sub1-0", "4sub2-1", "3sub3-2"));
}

TEST_ON_BOTH_ENGINES(SubscriptionsTest);

}  // namespace
}  // namespace outbounds
