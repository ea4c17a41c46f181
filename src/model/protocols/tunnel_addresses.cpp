#include "model/protocols/tunnel_addresses.h"

#include <arpa/inet.h>

#include "base/text/text.h"
#include "net/address_guard.h"

namespace {

constexpr const char* defaultRange = "10.0.0.0/24";

// A length byte followed by the address bytes, so that IPv4 and IPv6 addresses sort separately.
using Address = std::string;

struct Prefix {
  ::Address Address;
  int Length = 0;

  bool IsIPv4() const { return Address[0] == 4; }
  int FullLength() const { return Address[0] * 8; }
  bool IsHost() const { return Length == FullLength(); }

  // The lowest (bit false) or the highest address that it covers.
  ::Address End(bool bit) const {
    ::Address end = Address;
    for (int i = Length; i < FullLength(); ++i) {
      const auto mask = static_cast<char>(0x80 >> i % 8);
      char& byte = end[1 + static_cast<std::size_t>(i) / 8];
      byte = static_cast<char>(bit ? byte | mask : byte & ~mask);
    }
    return end;
  }
};

std::optional<Address> parseAddress(std::string text) {
  char bytes[16];
  if (inet_pton(AF_INET, text.c_str(), bytes) == 1) return '\4' + std::string(bytes, 4);
  // The zone of an address has no meaning in a tunnel.
  if (const std::size_t zone = text.find('%'); zone != text.npos && zone + 1 < text.size()) text.resize(zone);
  if (inet_pton(AF_INET6, text.c_str(), bytes) == 1) return '\20' + std::string(bytes, 16);
  return std::nullopt;
}

std::optional<Prefix> parsePrefix(const std::string& text) {
  const std::size_t slash = text.find('/');
  if (slash == text.npos || text.find('%') != text.npos) return std::nullopt;
  const auto address = parseAddress(text.substr(0, slash));
  if (!address) return std::nullopt;
  const Prefix prefix{*address, ParseNumber<int>(text.substr(slash + 1)).value_or(-1)};
  if (prefix.Length < 0 || prefix.Length > prefix.FullLength()) return std::nullopt;
  return prefix;
}

std::optional<Prefix> parseEntry(const std::string& entry) {
  const std::string text = Trim(entry);
  if (auto prefix = parsePrefix(text)) return prefix;
  const auto address = parseAddress(text);
  if (!address) return std::nullopt;
  return Prefix{*address, (*address)[0] * 8};
}

std::optional<Prefix> claimOf(const std::string& entry) {
  auto prefix = parseEntry(entry);
  if (prefix && !prefix->Length) prefix.reset();
  return prefix;
}

std::string write(const Prefix& prefix) {
  char text[INET6_ADDRSTRLEN];
  inet_ntop(prefix.IsIPv4() ? AF_INET : AF_INET6, prefix.Address.data() + 1, text, sizeof text);
  return fmt::format("{}/{}", text, prefix.Length);
}

// Returns the next address, or nullopt after the last one of the family.
std::optional<Address> after(Address address) {
  for (std::size_t i = address.size() - 1; i > 0; --i)
    if (++address[i]) return address;
  return std::nullopt;
}

}  // namespace

Result<std::vector<std::string>> NormalizeWireguardAllowedIPs(const std::vector<std::string>& entries) {
  std::vector<std::string> kept;
  for (const std::string& entry : entries) {
    const std::string text = Trim(entry);
    if (text.empty()) continue;
    const auto prefix = parseEntry(text);
    if (!prefix) return FailAt({"allowedIPs", "format"}, "wireguard: invalid allowedIPs entry: {}\n", text);
    std::string written = write(*prefix);
    if (std::ranges::find(kept, written) == kept.end()) kept.push_back(std::move(written));
  }
  return kept;
}

std::string FirstIPv6(const std::vector<std::string>& entries) {
  for (const std::string& entry : entries)
    if (const auto prefix = net::Prefix::Parse(entry); prefix && prefix->Network.Bytes.size() == 16)
      return prefix->Network.Text();
  return "";
}

std::string WireguardAllocationBase(const std::string& entry) {
  auto prefix = parseEntry(entry);
  if (!prefix || !prefix->IsIPv4() || prefix->Address == Address("\4\0\0\0\0", 5)) return "";
  prefix->Length = 24;
  prefix->Address = prefix->End(false);
  return write(*prefix);
}

bool IsPrefix(const std::string& text) { return parsePrefix(text).has_value(); }

bool LiesIn(const std::string& entry, const std::string& prefix) {
  const auto host = parseEntry(entry);
  const auto range = parsePrefix(prefix);
  return host && range && range->End(false) <= host->Address && host->Address <= range->End(true);
}

void ClaimedAddresses::Claim(const std::vector<std::string>& entries, const std::string& holder) {
  for (const std::string& entry : entries) {
    const auto prefix = claimOf(entry);
    if (!prefix) continue;
    Claimant claimant{count_++, entry, holder};
    if (prefix->IsHost()) hosts_.try_emplace(prefix->Address, std::move(claimant));
    else wide_.push_back({prefix->End(false), prefix->End(true), std::move(claimant)});
  }
}

const ClaimedAddresses::Claimant* ClaimedAddresses::findClaimant(const Address& first,
                                                                 const Address& last) const {
  const Claimant* earliest = nullptr;
  const auto meet = [&](const Claimant& claimant) {
    if (!earliest || claimant.Order < earliest->Order) earliest = &claimant;
  };
  for (auto host = hosts_.lower_bound(first); host != hosts_.end() && host->first <= last; ++host)
    meet(host->second);
  for (const Wide& wide : wide_)
    if (wide.First <= last && first <= wide.Last) meet(wide.By);
  return earliest;
}

std::optional<ClaimedAddresses::Overlap> ClaimedAddresses::FindOverlap(
    const std::vector<std::string>& entries) const {
  for (const std::string& entry : entries) {
    const auto prefix = claimOf(entry);
    const Claimant* claimant = prefix ? findClaimant(prefix->End(false), prefix->End(true)) : nullptr;
    if (claimant) return Overlap{entry, claimant->Entry, claimant->Holder};
  }
  return std::nullopt;
}

// Skips claimed prefixes in one step, because an IPv6 range is too large to iterate over. As claims are never
// given up, the next search resumes where this one has ended.
std::optional<ClaimedAddresses::Address> ClaimedAddresses::lowestFree(const Address& first,
                                                                      const Address& last) {
  std::optional<Address>& reached = reached_.try_emplace(first, first).first->second;
  auto host = reached ? hosts_.lower_bound(*reached) : hosts_.end();
  while (reached && *reached <= last) {
    while (host != hosts_.end() && host->first < *reached) ++host;
    const auto wide = std::ranges::find_if(
        wide_, [&](const Wide& wide) { return wide.First <= *reached && *reached <= wide.Last; });
    if (wide != wide_.end()) reached = after(wide->Last);
    else if (host != hosts_.end() && host->first == *reached) reached = after(*reached);
    else return reached;
  }
  return std::nullopt;
}

Result<std::string> ClaimedAddresses::AllocateWireguardAddress(const std::string& base, Range range) {
  const std::string text = base.empty() ? defaultRange : base;
  const auto prefix = parsePrefix(text);
  if (!prefix) return Fail("wireguard: invalid address range {}", Quoted(text));
  std::vector<Prefix> ranges{*prefix};
  if (range == Range::MayWiden && prefix->IsIPv4() && prefix->Length > 16)
    ranges.push_back({prefix->Address, 16});
  for (const Prefix& searched : ranges) {
    auto first = after(searched.End(false));
    if (first) first = after(*first);
    const auto free = first ? lowestFree(*first, searched.End(true)) : std::nullopt;
    if (free) return write({*free, searched.FullLength()});
  }
  const Prefix& last = ranges.back();
  return Fail("wireguard: no free address available in {}\n",
              ranges.size() > 1 ? write({last.End(false), last.Length}) : text);
}
