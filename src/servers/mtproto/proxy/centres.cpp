#include "servers/mtproto/proxy/centres.h"

#include <algorithm>
#include <cstdlib>

namespace servers::mtproto {
namespace {

constexpr std::uint16_t port = 443;
constexpr int firstTest = 10'000;

struct Centre {
  int Number;
  std::string_view Address;
};

constexpr Centre centres[] = {
    {1, "149.154.175.50"},
    {1, "2001:b28:f23d:f001::a"},
    {2, "149.154.167.51"},
    {2, "95.161.76.100"},
    {2, "2001:67c:4e8:f002::a"},
    {3, "149.154.175.100"},
    {3, "2001:b28:f23d:f003::a"},
    {4, "149.154.167.91"},
    {4, "2001:67c:4e8:f004::a"},
    {5, "149.154.171.5"},
    {5, "2001:b28:f23f:f005::a"},
    {203, "91.105.192.100"},  // copies of popular files
    {203, "2a0a:f280:203:a:5000::100"},
    {firstTest + 1, "149.154.175.10"},
    {firstTest + 1, "2001:b28:f23d:f001::e"},
    {firstTest + 2, "149.154.167.40"},
    {firstTest + 2, "2001:67c:4e8:f002::e"},
    {firstTest + 3, "149.154.175.117"},
    {firstTest + 3, "2001:b28:f23d:f003::e"},
};

}  // namespace

std::vector<net::Endpoint> InOrder(std::vector<net::Endpoint> addresses, AddressChoice choice) {
  const bool beginsWithV4 = choice == AddressChoice::PreferIPv4 || choice == AddressChoice::OnlyIPv4;
  const bool takesBoth = choice == AddressChoice::PreferIPv4 || choice == AddressChoice::PreferIPv6;
  const auto others =
      std::stable_partition(addresses.begin(), addresses.end(),
                            [&](const net::Endpoint& address) { return address.Ip.IsV4() == beginsWithV4; });
  if (!takesBoth) addresses.erase(others, addresses.end());
  return addresses;
}

// The media servers have the same addresses.
std::vector<net::Endpoint> AddressesOf(int centre) {
  const int number = centre == 0 ? 2 : std::abs(centre);
  std::vector<net::Endpoint> addresses;
  for (const Centre& known : centres)
    if (known.Number == number) addresses.push_back({net::Ip::Parse(known.Address).value(), port});
  return addresses;
}

}  // namespace servers::mtproto
