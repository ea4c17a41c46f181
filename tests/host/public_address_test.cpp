#include "host/public_address.h"

#include <gmock/gmock.h>

#include "support/http_server.h"

namespace {

class PublicAddressTest : public testing::Test {
 protected:
  // Advances the clock, and returns whether that led to a lookup.
  bool AsksAfter(host::PublicAddress& address, int seconds) {
    now += seconds * 1000;
    const int before = server.Requests();
    address.Known();
    address.WaitForLookup();
    return server.Requests() > before;
  }

  test::HttpServer server;
  const net::HttpClient client;
  std::atomic<UnixMs> now = 1000;
  const Clock clock = [this] { return now.load(); };
};

TEST_F(PublicAddressTest, TakesTheFirstAnswerThatIsAnAddressOfItsFamily) {
  server.Serve("/refused", "192.0.2.1", 503);
  server.Serve("/page", "<html>Too many requests</html>");
  server.Serve("/long", "192.0.2.2" + std::string(1000, ' '));
  server.Serve("/6", "2001:db8::1\n");
  server.Serve("/4", " 192.0.2.3\n");
  std::vector<std::string> services;
  for (const char* path : {"/refused", "/page", "/long", "/6", "/4"}) services.push_back(server.Url(path));
  host::PublicAddress address(client, {services, services}, clock);
  EXPECT_EQ(address.Known().IPv4, "");
  address.WaitForLookup();
  EXPECT_EQ(ToJson(address.Known()).Text, R"({"ipv4":"192.0.2.3","ipv6":"2001:db8::1"})");
}

TEST_F(PublicAddressTest, KeepsAnAddressThatCannotBeConfirmed) {
  server.Serve("/", "192.0.2.1");
  host::PublicAddress address(client, {.IPv4 = {server.Url("/")}}, clock);
  EXPECT_EQ(ToJson(address.Resolve()).Text, R"({"ipv4":"192.0.2.1","ipv6":"N/A"})");
  server.Serve("/", "");
  for (const int pause : {300, 60, 60}) {
    EXPECT_FALSE(AsksAfter(address, pause - 1)) << pause;
    EXPECT_TRUE(AsksAfter(address, 1)) << pause;
  }
  EXPECT_EQ(address.Known().IPv4, "192.0.2.1");
}

TEST_F(PublicAddressTest, AsksMoreAndMoreRarelyForIPv6UntilItIsFound) {
  host::PublicAddress address(client, {.IPv6 = {server.Url("/")}}, clock);
  EXPECT_TRUE(AsksAfter(address, 0));
  const std::pair<int, const char*> steps[] = {
      {60, ""}, {120, ""}, {300, ""}, {900, ""}, {900, "2001:db8::1"}, {300, ""}, {60, ""}};
  for (const auto& [pause, answer] : steps) {
    server.Serve("/", answer);
    EXPECT_FALSE(AsksAfter(address, pause - 1)) << pause;
    EXPECT_TRUE(AsksAfter(address, 1)) << pause;
  }
}

TEST_F(PublicAddressTest, TellsTheMachinesNameWhereEverybodyKnowsIt) {
  server.Serve("/", "127.0.0.1");
  const struct {
    std::string Name;
    bool IsKnown;
  } cases[] = {
      {"127.1", true}, {"127.2", false}, {"localhost", false}, {"vm.localdomain", false}, {"", false}};
  for (const auto& [name, isKnown] : cases) {
    host::PublicAddress address(client, {.IPv4 = {server.Url("/")}}, clock, name);
    address.Resolve();
    address.WaitForLookup();
    EXPECT_EQ(address.KnownName(), isKnown ? name : "");
  }
}

TEST(EchoServicesTest, TheOperatorNamesOthersOrNone) {
  const auto services = host::EchoServices::Of(
      Environment({{"TOLVI_IPV4_ECHO", "https://a.example, https://b.example"}, {"TOLVI_IPV6_ECHO", ""}}));
  EXPECT_THAT(services.IPv4, testing::ElementsAre("https://a.example", "https://b.example"));
  EXPECT_THAT(services.IPv6, testing::IsEmpty());
}

}  // namespace
