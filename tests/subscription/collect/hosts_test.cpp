/*
 * Checks how a Host turns into the endpoints that apps are told. RandomIPsFromCIDR draws addresses
 * from a block, and HostEndpoints::Of builds one endpoint per address, with the host's overrides
 * and a server name. A HostEndpoints object stands for one response and remembers the name that a
 * group shares.
 */
#include "subscription/collect/hosts.h"

#include <set>

#include <boost/pfr.hpp>
#include <gmock/gmock.h>

#include "subscription/collect/cidr.h"

namespace subscription {
namespace {

using Texts = std::vector<std::string>;

TEST(HostsTest, DrawsOnlyTheUsableAddressesOfABlock) {
  const struct {
    const char* Block;
    int Count;
    Texts Expected;
  } cases[] = {
      {"10.0.0.3/30", 5, {"10.0.0.1", "10.0.0.2"}},
      {"10.0.0.0/31", 1, {"10.0.0.0"}},
      {"10.0.0.0/31", 2, {"10.0.0.0", "10.0.0.1"}},
      {" 10.0.0.7/32 ", 9, {"10.0.0.7"}},
      {"[2001:db8::]/126", 10, {"2001:db8::1", "2001:db8::2", "2001:db8::3"}},
      {"10.0.0.0", 1, {}},
      {"10.0.0.0/33", 1, {}},
      {"cdn.example/24", 1, {}},
  };
  for (const auto& one : cases)
    EXPECT_THAT(RandomIPsFromCIDR(one.Block, one.Count), testing::UnorderedElementsAreArray(one.Expected));
  // A count of 0 still draws one address, and 1000 is cut to 100.
  EXPECT_EQ(RandomIPsFromCIDR("::/0", 0).size(), 1);
  EXPECT_THAT(RandomIPsFromCIDR("10.1.2.0/23", 1000),
              testing::AllOf(testing::SizeIs(100), testing::Each(testing::MatchesRegex("10.1.[23].[0-9]+"))));
}

TEST(HostsTest, AnEndpointHasAllThatItsHostSays) {
  Host host;
  // Fills text, flag and list fields with something other than their defaults, so that a forgotten
  // override leaves a default behind in the endpoint.
  for (const Field& field : Host::Fields()) {
    const Member member = field.Of(&host);
    if (auto* text = std::get_if<std::string*>(&member)) **text = field.Json;
    if (auto* flag = std::get_if<bool*>(&member)) **flag = true;
    if (auto* texts = std::get_if<Texts*>(&member)) **texts = {field.Json};
  }
  host.Security = "tls";
  // A blank server name would look like a forgotten one.
  host.KeepSniBlank = false;
  const Endpoint endpoint = HostEndpoints().Of(host, "own", 443).at(0);
  boost::pfr::for_each_field(endpoint, [&](const auto& value, auto index) {
    // The loop sees values without names, so the one exempt member is recognized by its address.
    const bool isOfProxies = static_cast<const void*>(&value) == &endpoint.RemarkFinal;
    EXPECT_TRUE(isOfProxies || value != boost::pfr::get<decltype(index)::value>(Endpoint()))
        << "overridesOf (collect/hosts.cpp) lacks member " << index << " of Endpoint";
  });
}

TEST(HostsTest, ABlockBecomesNumberedEndpoints) {
  Host host{{.Remark = "edge", .OverrideSniFromAddress = true, .RandomCount = 3}};
  host.Address = "10.0.0.0/24";
  const std::vector<Endpoint> endpoints = HostEndpoints().Of(host, "own", 443);
  ASSERT_EQ(endpoints.size(), 3);
  EXPECT_EQ(endpoints[2].Remark, "edge - 3");
  EXPECT_EQ(endpoints[2].Sni, endpoints[2].Address);

  host.RandomCount = 1;
  // This wins over OverrideSniFromAddress, which is still set. With a single address the remark
  // gets no number.
  host.KeepSniBlank = true;
  const Endpoint single = HostEndpoints().Of(host, "own", 443).at(0);
  EXPECT_EQ(single.Remark, "edge");
  EXPECT_EQ(single.Sni, "");
}

TEST(HostsTest, AGroupSharesItsServerNameOnlyIfAskedAndOnlyWithinOneResponse) {
  Host host{{.Snis = {"a", "b", "c"}}};
  host.GroupId = "g";
  const auto distinct = [&](const std::function<HostEndpoints&()>& response) {
    std::set<std::string> names;
    // If the three names are drawn evenly, 100 hosts miss one of them with a chance of about 3 ×
    // (2/3)^100, which is below 1e-16.
    for (host.Id = 1; host.Id <= 100; ++host.Id) names.insert(response().Of(host, "own", 443).at(0).Sni);
    return names.size();
  };
  HostEndpoints one;
  EXPECT_EQ(distinct([&]() -> auto& { return one; }), 3);
  host.SniSharedRandom = true;
  EXPECT_EQ(distinct([&]() -> auto& { return one; }), 1);
  // Assigning a new object before each host makes each a response of its own, so nothing is
  // shared.
  EXPECT_EQ(distinct([&]() -> auto& { return one = {}; }), 3);
}

}  // namespace
}  // namespace subscription
