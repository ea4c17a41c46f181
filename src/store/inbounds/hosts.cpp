/*
 * Turns the elements of "externalProxy" into host rows and keeps those rows in step when the list
 * changes. Both creation and syncing parse the list with proxiesIn and hostsOf, and match elements
 * to rows by content, since an element carries no row id. Deletion goes through BuryHosts, which
 * stores the tombstones before it removes the rows.
 */
#include "store/inbounds/hosts.h"

#include "base/json/json_members.h"
#include "base/random.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "db/expressions.h"

namespace store {
namespace {

Host hostOf(const json::value& proxy) {
  const auto text = [&](std::string_view key) { return std::string(FindText(proxy, key)); };
  const std::string security = text("forceTls");
  Host host{{
      .Remark = text("remark"),
      .ServerDescription = text("serverDescription"),
      .Port = PositiveInteger(proxy, "port"),
      .Security = security == "tls" || security == "none" ? security : "same",
      .Sni = text("sni"),
      .Alpn = TextsOf(At(proxy, "alpn")),
      .Fingerprint = text("fingerprint"),
      .CipherSuites = text("cipherSuites"),
      .PinnedPeerCertSha256 = TextsOf(At(proxy, "pinnedPeerCertSha256")),
      .VerifyPeerCertByName = text("verifyPeerCertByName"),
      .AllowInsecure = At(proxy, "allowInsecure") == true,
      .EchConfigList = text("echConfigList"),
  }};
  host.Address = text("dest");
  return host;
}

// Unreadable settings and a missing list give nullopt, an empty list gives an empty array.
// SyncHostsFromExternalProxy relies on the difference.
std::optional<json::array> proxiesIn(std::string_view streamSettings) {
  const auto settings = ParseJson(streamSettings);
  const json::array* proxies = settings ? FindArray(*settings, "externalProxy") : nullptr;
  return proxies ? std::optional(*proxies) : std::nullopt;
}

// Elements that aren't objects are dropped, so indexes count the hosts made and not the elements
// of the list.
std::vector<Host> hostsOf(const json::array& proxies) {
  std::vector<Host> hosts;
  for (const json::value& proxy : proxies)
    if (proxy.is_object()) hosts.push_back(hostOf(proxy));
  return hosts;
}

// Returns `host` with the fields of `row` that don't come from an external proxy.
Host withRowOf(Host host, const Host& row) {
  host.Id = row.Id;
  host.GroupId = row.GroupId;
  host.InboundId = row.InboundId;
  host.SortOrder = row.SortOrder;
  host.CreatedAt = row.CreatedAt;
  host.UpdatedAt = row.UpdatedAt;
  return host;
}

bool isUnedited(const Host& row, const Host& made) {
  // The row's own id, group, place and times are copied into `made` first, so reordering a host
  // doesn't count as an edit, while a change of any other field in the JSON does.
  return ToJson(row).Text == ToJson(withRowOf(made, row)).Text;
}

Result<std::int64_t> insert(Write& write, std::int64_t inboundId, Host host) {
  host.InboundId = inboundId;
  // Each host made here starts as a group of its own.
  host.GroupId = RandomLowerText(16);
  host.CreatedAt = host.UpdatedAt = write.Now;
  return db::Insert(write, host);
}

}  // namespace

Result<void> BuryHosts(Write& write, const std::vector<HostTombstone>& hosts) {
  if (hosts.empty()) return {};
  // A tombstone that already exists for the id takes the new inbound instead of making the insert
  // fail.
  TRY(db::InsertAll(write, hosts, "ON CONFLICT(host_id) DO UPDATE SET inbound_id = excluded.inbound_id"));
  std::vector<std::int64_t> ids;
  for (const HostTombstone& host : hosts) ids.push_back(host.HostId);
  return write.Execute("DELETE FROM hosts WHERE " + db::InNumbers(write, "id"), db::List(ids));
}

Result<std::int64_t> CreateHostsFromExternalProxy(Write& write, std::int64_t inboundId,
                                                  std::string_view streamSettings) {
  std::vector<Host> hosts = hostsOf(proxiesIn(streamSettings).value_or(json::array()));
  for (std::size_t i = 0; i < hosts.size(); ++i) {
    hosts[i].SortOrder = static_cast<std::int64_t>(i);
    TRY(insert(write, inboundId, hosts[i]));
  }
  return static_cast<std::int64_t>(hosts.size());
}

Result<void> SyncHostsFromExternalProxy(Write& write, std::int64_t inboundId, std::string_view oldSettings,
                                        std::string_view newSettings) {
  const auto newProxies = proxiesIn(newSettings);
  const json::array oldProxies = proxiesIn(oldSettings).value_or(json::array());
  if (!newProxies || EqualJson(*newProxies, oldProxies)) return {};

  const std::vector<Host> made = hostsOf(oldProxies);
  std::vector<Host> wanted = hostsOf(*newProxies);
  auto rows = TRY(db::Find<Host>(write, "WHERE inbound_id = ? ORDER BY sort_order, id", inboundId));
  std::vector<HostTombstone> gone;
  // Old and new elements are paired by index. From A, B to A, C, D the row of A stays, the row of
  // B becomes C, and D is inserted with sort order 2. From A, B to B the row of A becomes B, and
  // the old row of B is buried.
  for (std::size_t i = 0; i < made.size(); ++i) {
    const auto row = std::ranges::find_if(rows, [&](const Host& host) { return isUnedited(host, made[i]); });
    // The operator has edited or deleted this host, so it is neither changed nor made again.
    if (row == rows.end()) continue;
    if (i >= wanted.size()) {
      gone.push_back({.HostId = row->Id, .InboundId = inboundId});
    } else if (!isUnedited(*row, wanted[i])) {
      Host changed = withRowOf(wanted[i], *row);
      changed.UpdatedAt = write.Now;
      TRY(db::Save(write, changed));
    }
    // Taking the row out lets a second, identical element find a row of its own, and keeps a row
    // just changed from being matched by a later element.
    rows.erase(row);
  }
  TRY(BuryHosts(write, gone));
  for (std::size_t i = made.size(); i < wanted.size(); ++i) {
    wanted[i].SortOrder = static_cast<std::int64_t>(i);
    TRY(insert(write, inboundId, wanted[i]));
  }
  return {};
}

Result<void> CreateHostFromMtprotoCustomShareAddr(Write& write, std::int64_t inboundId, std::string address) {
  // The same cleaned form is compared with the stored addresses and then stored, so spaces or
  // brackets don't lead to a second host.
  address = WithoutBrackets(Trim(address));
  if (address.empty()) return {};
  const auto hosts = TRY(
      db::Find<Host>(write, "WHERE inbound_id = ? AND address = ? AND NOT is_disabled", inboundId, address));
  // A host that is kept out of "raw" subscriptions doesn't count as offering the address.
  const auto isOffered = [](const Host& host) {
    return std::ranges::find(host.ExcludeFromSubTypes, "raw") == host.ExcludeFromSubTypes.end();
  };
  if (std::ranges::any_of(hosts, isOffered)) return {};
  Host host{{.Remark = address}};
  host.Address = address;
  return insert(write, inboundId, std::move(host));
}

}  // namespace store
