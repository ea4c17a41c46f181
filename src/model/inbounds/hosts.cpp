/*
 * Lists the columns of hosts, tombstones and balancers with their JSON names, and checks balancers
 * before they are stored. ValidateSubBalancer works on its own copy, fills in defaults as it goes
 * and stops at the first failure, so a caller has to store the returned balancer and not the one
 * it passed. Measures uses a separate list of strategies, which has to stay a subset of the
 * accepted ones.
 */
#include "model/inbounds/hosts.h"

#include <algorithm>
#include <limits>

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "model/meanings.h"

// Covers the members inherited from HostSettings as well as the row's own. The JSON names of the
// shared settings match those in HostGroup::Fields, so rename them in both places.
std::span<const Field> Host::Fields() {
  static constexpr Field fields[] = {
      Column<&Host::Id>("id", "id"),
      Column<&Host::GroupId>("group_id", "groupId").Indexes(),
      Column<&Host::InboundId>("inbound_id", "inboundId").Indexes(),
      Column<&Host::SortOrder>("sort_order", "sortOrder"),
      Column<&Host::Remark>("remark", "remark"),
      Column<&Host::ServerDescription>("server_description", "serverDescription"),
      Column<&Host::IsDisabled>("is_disabled", "isDisabled"),
      Column<&Host::IsHidden>("is_hidden", "isHidden"),
      Column<&Host::Tags>("tags", "tags"),
      Column<&Host::Address>("address", "address"),
      Column<&Host::Port>("port", "port"),
      Column<&Host::Security>("security", "security"),
      Column<&Host::Sni>("sni", "sni"),
      Column<&Host::Snis>("snis", "snis").OmitEmpty(),
      Column<&Host::SniSharedRandom>("sni_shared_random", "sniSharedRandom"),
      Column<&Host::HostHeader>("host_header", "hostHeader"),
      Column<&Host::Path>("path", "path"),
      Column<&Host::Alpn>("alpn", "alpn"),
      Column<&Host::Fingerprint>("fingerprint", "fingerprint"),
      Column<&Host::CipherSuites>("cipher_suites", "cipherSuites"),
      Column<&Host::OverrideSniFromAddress>("override_sni_from_address", "overrideSniFromAddress"),
      Column<&Host::KeepSniBlank>("keep_sni_blank", "keepSniBlank"),
      Column<&Host::PinnedPeerCertSha256>("pinned_peer_cert_sha256", "pinnedPeerCertSha256"),
      Column<&Host::VerifyPeerCertByName>("verify_peer_cert_by_name", "verifyPeerCertByName"),
      Column<&Host::AllowInsecure>("allow_insecure", "allowInsecure"),
      Column<&Host::EchConfigList>("ech_config_list", "echConfigList"),
      Column<&Host::MuxParams>("mux_params", "muxParams"),
      Column<&Host::SockoptParams>("sockopt_params", "sockoptParams"),
      Column<&Host::FinalMask>("final_mask", "finalMask"),
      Column<&Host::VlessRoute>("vless_route", "vlessRoute"),
      Column<&Host::ExcludeFromSubTypes>("exclude_from_sub_types", "excludeFromSubTypes"),
      Column<&Host::MihomoIpVersion>("mihomo_ip_version", "mihomoIpVersion"),
      Column<&Host::MihomoX25519>("mihomo_x25519", "mihomoX25519"),
      Column<&Host::ShuffleHost>("shuffle_host", "shuffleHost"),
      Column<&Host::RandomCount>("random_count", "randomCount"),
      Column<&Host::NodeGuids>("node_guids", "nodeGuids").OmitEmpty(),
      Column<&Host::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&Host::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
  };
  return fields;
}

// HostId has to stay first, because GivenKey makes the first column the key.
std::span<const Field> HostTombstone::Fields() {
  static constexpr Field fields[] = {
      Column<&HostTombstone::HostId>("host_id", "hostId"),
      Column<&HostTombstone::InboundId>("inbound_id", "inboundId"),
  };
  return fields;
}

// The rules for balancers are not attached to these columns but checked in ValidateSubBalancer.
std::span<const Field> SubBalancer::Fields() {
  static constexpr Field fields[] = {
      Column<&SubBalancer::Id>("id", "id"),
      Column<&SubBalancer::Remark>("remark", "remark"),
      Column<&SubBalancer::Strategy>("strategy", "strategy"),
      Column<&SubBalancer::InboundIds>("inbound_ids", "inboundIds"),
      Column<&SubBalancer::MemberWeights>("member_weights", "memberWeights").OmitEmpty(),
      Column<&SubBalancer::SortOrder>("sort_order", "sortOrder"),
      Column<&SubBalancer::Enabled>("enabled", "enabled"),
      Column<&SubBalancer::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&SubBalancer::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
  };
  return fields;
}

namespace {

constexpr std::int64_t longestRemark = 256;
// These spellings are matched exactly, so "leastload" is rejected for a balancer, although
// Measures would accept it.
constexpr std::string_view strategies[] = {"leastLoad", "leastPing", "random", "roundRobin"};
constexpr std::string_view measuring[] = {"leastLoad", "leastPing"};

// The core reads a weight as a float.
bool isPositiveFloat(double weight) {
  // The range is that of float, not double: 1e-50 would become 0 as a float, and 1e39 is too large
  // for one. NaN fails both comparisons.
  return weight >= std::numeric_limits<float>::denorm_min() && weight <= std::numeric_limits<float>::max();
}

Result<void> validateWeights(SubBalancer& balancer) {
  if (balancer.MemberWeights.empty()) return {};
  // This comes before the cleanup, so another strategy fails even if its weights belong only to
  // inbounds that aren't members.
  if (balancer.Strategy != "leastLoad")
    return FailAt({"memberWeights"}, "balancer weights only apply to the leastLoad strategy\n");
  // Removing the weights of other inbounds first keeps them from failing the check below: with
  // members 1 and 2, the weights {1: 2, 3: -1} shrink to {1: 2} and pass. Members without a weight
  // are accepted.
  std::erase_if(balancer.MemberWeights,
                [&](const auto& entry) { return std::ranges::count(balancer.InboundIds, entry.first) == 0; });
  for (const auto& [inboundId, weight] : balancer.MemberWeights)
    if (!isPositiveFloat(weight))
      return FailAt({"memberWeights"}, "balancer member weights must be a positive float32 value\n");
  return {};
}

}  // namespace

bool Measures(std::string_view strategy) {
  return std::ranges::any_of(measuring, [&](auto one) { return EqualIgnoringCase(one, strategy); });
}

Result<SubBalancer> ValidateSubBalancer(SubBalancer balancer) {
  // Trimming first makes a remark of blanks count as missing, and keeps surrounding blanks out of
  // the length. Exactly 256 characters still pass.
  balancer.Remark = Trim(balancer.Remark);
  if (balancer.Remark.empty()) return FailAt({"remark", "required"}, "balancer remark is required\n");
  if (CountCharacters(balancer.Remark) > longestRemark)
    return FailAt({"remark"}, "balancer remark too long (max {})\n", longestRemark);
  // The default has to be set before the checks that read the strategy. A balancer with weights
  // but no strategy therefore becomes "random" and fails in validateWeights.
  if (balancer.Strategy.empty()) balancer.Strategy = "random";
  if (std::ranges::count(strategies, balancer.Strategy) == 0)
    return FailAt({"strategy"}, "invalid balancer strategy: {}\n", balancer.Strategy);
  if (balancer.InboundIds.empty())
    return FailAt({"inboundIds", "required"}, "balancer must select at least one inbound\n");
  TRY(validateWeights(balancer));
  // Sort orders start at 1, so 0 and negative values are raised to it.
  balancer.SortOrder = std::max<std::int64_t>(balancer.SortOrder, 1);
  return balancer;
}
