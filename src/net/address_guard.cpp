/*
 * Parses IP addresses, CIDR prefixes and host names, resolves names, and tells whether a host
 * leads to private or internal addresses. Resolve and RejectPrivateHost try the text as an address
 * first, and look it up as a name only if it is none. Addresses are raw bytes, 4 for IPv4 and 16
 * for IPv6. fromBytes cuts IPv4 mapped into IPv6 down to 4, so that both spellings compare equal
 * and match the same prefixes.
 */
#include "net/address_guard.h"

#include <arpa/inet.h>
#include <netdb.h>

#include "base/c_library.h"
#include "base/text/text.h"
#include "base/threads/uninterruptible.h"

namespace net {
namespace {

// The length must be given: without it, the view would end at the first zero byte and be empty,
// and mapped addresses would keep their 16 bytes.
constexpr std::string_view mappedIpv4("\0\0\0\0\0\0\0\0\0\0\xff\xff", 12);

Address fromBytes(const void* bytes, std::size_t size) {
  std::string address(static_cast<const char*>(bytes), size);
  if (address.starts_with(mappedIpv4)) address.erase(0, mappedIpv4.size());
  return {address};
}

bool isHostName(std::string_view text) {
  if (text.size() > 253) return false;
  for (const std::string& label : Split(text, '.')) {
    // std::isalnum is undefined for negative values, hence the unsigned char. The limit of 128
    // keeps out letters that a locale might add.
    const auto fits = [](unsigned char c) { return c < 128 && (std::isalnum(c) || c == '-'); };
    if (label.empty() || !std::ranges::all_of(label, fits)) return false;
    if (label.front() == '-' || label.back() == '-') return false;
  }
  return true;
}

Result<std::vector<Address>> lookUp(const std::string& host, Families families) {
  addrinfo wanted = {};
  // Without a socket type, getaddrinfo may list an address once for each type.
  wanted.ai_socktype = SOCK_STREAM;
  // AI_ADDRCONFIG leaves out a family for which this machine has no address configured.
  wanted.ai_flags = families == Families::Usable ? AI_ADDRCONFIG : 0;
  addrinfo* list = nullptr;
  if (const int failure = getaddrinfo(host.c_str(), nullptr, &wanted, &list)) {
    if (failure == EAI_NONAME || failure == EAI_NODATA) return Fail("lookup {}: no such host", host);
    return Fail("lookup {}: {}", host, LowerAscii(gai_strerror(failure)));
  }
  const Owned<addrinfo, freeaddrinfo> owner(list);
  std::vector<Address> addresses;
  for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
    const Address address =
        entry->ai_family == AF_INET
            ? fromBytes(&reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr, 4)
            : fromBytes(&reinterpret_cast<const sockaddr_in6*>(entry->ai_addr)->sin6_addr, 16);
    // Keeps the resolver's order. An IPv4 address and its mapped form count as one here, as
    // fromBytes has made them equal.
    if (std::ranges::find(addresses, address) == addresses.end()) addresses.push_back(address);
  }
  return addresses;
}

}  // namespace

Result<Address> Address::Parse(std::string_view text) {
  const std::string copy(text);
  char bytes[16];
  // inet_pton stops at a zero byte, so it would accept a text whose beginning alone is an address.
  if (copy.contains('\0')) return Fail("invalid IP address: {}", Quoted(text));
  if (inet_pton(AF_INET, copy.c_str(), bytes) == 1) return fromBytes(bytes, 4);
  if (inet_pton(AF_INET6, copy.c_str(), bytes) == 1) return fromBytes(bytes, 16);
  return Fail("invalid IP address: {}", text);
}

std::string Address::Text() const {
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(Bytes.size() == 4 ? AF_INET : AF_INET6, Bytes.data(), text, sizeof text);
  return text;
}

Result<Prefix> Prefix::Parse(std::string_view text) {
  const auto slash = text.find('/');
  const auto address = Address::Parse(text.substr(0, slash));
  if (!address) return Fail("invalid CIDR address: {}", text);
  const int longest = static_cast<int>(address->Bytes.size()) * 8;
  if (slash == text.npos) return Prefix{*address, longest};

  // A missing or unreadable length becomes -1 and is refused below. Lower numbers are raised to
  // -1, so that the subtraction can't overflow.
  std::int64_t bits = std::max<std::int64_t>(ParseInteger(text.substr(slash + 1)).value_or(-1), -1);
  if (longest == 32 && text.substr(0, slash).contains(':')) bits -= 96;  // IPv4 written as IPv6
  if (bits < 0 || bits > longest) return Fail("invalid CIDR address: {}", text);
  return Prefix{*address, static_cast<int>(bits)};
}

Address Prefix::First() const {
  Address first = Network;
  for (int bit = Bits; bit < std::ssize(first.Bytes) * 8; ++bit)
    first.Bytes[static_cast<std::size_t>(bit) / 8] &= static_cast<char>(~(0x80 >> bit % 8));
  return first;
}

bool Prefix::Contains(const Address& address) const {
  if (address.Bytes.size() != Network.Bytes.size()) return false;
  const std::size_t whole = Bits / 8;
  if (address.Bytes.compare(0, whole, Network.Bytes, 0, whole) != 0) return false;
  if (Bits % 8 == 0) return true;
  return ((address.Bytes[whole] ^ Network.Bytes[whole]) & 0xff) >> (8 - Bits % 8) == 0;
}

Result<std::string> NormalizeHost(std::string_view text) {
  std::string host = Trim(text);
  if (host.empty()) return Fail("address is required");
  if (host.size() > 1 && host.front() == '[' && host.back() == ']') host = host.substr(1, host.size() - 2);
  if (const auto address = Address::Parse(host)) return address->Text();
  if (!isHostName(host)) return Fail("invalid host {:?}", text);
  return host;
}

bool IsBlockedIP(const Address& address) {
  static const std::vector<Prefix> blocked = [] {
    std::vector<Prefix> prefixes;
    for (const char* text : PrivateNetworks) prefixes.push_back(Prefix::Parse(text).value());
    for (const char* text : {"224.0.0.0/24", "2001::/32", "2002::/16", "64:ff9b:1::/48", "fec0::/10"})
      prefixes.push_back(Prefix::Parse(text).value());
    return prefixes;
  }();
  static const Prefix translated = Prefix::Parse("64:ff9b::/96").value();

  // This prefix carries an IPv4 address in its last four bytes, and that one decides:
  // 64:ff9b::a00:1 is judged as 10.0.0.1. The call can't recurse again, as four bytes never match
  // an IPv6 prefix.
  if (translated.Contains(address)) return IsBlockedIP({address.Bytes.substr(12)});
  // In IPv6 multicast, the low half of the second byte is the scope, and 2 is link-local. The high
  // half holds flags, so ff02::1 and ff12::1 both match.
  if (address.Bytes.size() == 16 && address.Bytes[0] == '\xff' && (address.Bytes[1] & 0x0f) == 2) return true;
  return std::ranges::any_of(blocked, [&](const Prefix& prefix) { return prefix.Contains(address); });
}

Result<std::vector<Address>> Resolve(const Context& context, const std::string& host, Families families) {
  if (const auto address = Address::Parse(host)) return std::vector{*address};
  TRY(Wrap(context.Check(), "lookup {}", host));
  try {
    // The lambda holds copies of the host and the families, so it doesn't depend on the caller's
    // string.
    auto found = AwaitCall<Result<std::vector<Address>>>(context, [=] { return lookUp(host, families); });
    // The context may have ended during the wait, so it is checked again before `found` is read.
    TRY(Wrap(context.Check(), "lookup {}", host));
    return *std::move(found);
  } catch (const std::system_error& error) {
    return Fail("lookup {}: {}", host, error.what());
  }
}

Result<void> RejectPrivateHost(const Context& context, const std::string& host) {
  if (const auto address = Address::Parse(host)) {
    if (IsBlockedIP(*address))
      return FailAs(PrivateAddress, "blocked private/internal address {}", address->Text());
    return {};
  }
  const auto addresses = TRY(Wrap(Resolve(context, host), "cannot resolve host {}", host));
  // Without this, all_of would be true for an empty list, and front() would have no element to
  // return.
  if (addresses.empty()) return Fail("host {} has no IP addresses", host);
  if (!std::ranges::all_of(addresses, IsBlockedIP)) return {};
  return FailAs(PrivateAddress, "host {} resolves to blocked private/internal address {}", host,
                addresses.front().Text());
}

}  // namespace net
