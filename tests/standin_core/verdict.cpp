#include "standin_core/verdict.h"

#include <set>

#include "standin_core/credentials.h"
#include "standin_core/inbound_checks.h"
#include "standin_core/outbound_checks.h"
#include "standin_core/routing_checks.h"

namespace standin {
namespace {

using Check = Result<void> (*)(const json::object& handler);

// `kind` is "inbound" or "outbound".
Result<void> loadAll(const json::object& document, const std::string& kind, Check load) {
  for (const json::object* handler : Objects(document, kind + "s"))
    TRY(Within(
        fmt::format("infra/conf: failed to build {} config with tag {}", kind, FindText(*handler, "tag")),
        load(*handler)));
  return {};
}

Result<void> createAll(const json::object& document, const std::string& kind, Check create) {
  std::set<std::string_view> tags;
  for (const json::object* handler : Objects(document, kind + "s")) {
    TRY(create(*handler));
    const std::string_view tag = FindText(*handler, "tag");
    if (!tag.empty() && !tags.insert(tag).second)
      return Fail("app/proxyman/{}: existing tag found: {}", kind, tag);
  }
  return {};
}

}  // namespace

Result<void> CheckPieces(const json::object& document) {
  TRY(CheckKinds(document, json::kind::array, {"inbounds", "outbounds"}));
  TRY(CheckKinds(document, json::kind::object, {"log", "routing", "dns", "policy", "api", "stats"}));
  if (Has(document, "reverse")) return Fail("the section \"reverse\" no longer exists");
  TRY(LoadRouting(Member(document, "routing")));
  TRY(LoadDns(Member(document, "dns")));
  TRY(loadAll(document, "inbound", LoadInbound));
  return loadAll(document, "outbound", LoadOutbound);
}

Result<void> CheckWhole(const json::object& document) {
  TRY(CreateRouting(document));
  TRY(createAll(document, "inbound", CreateInbound));
  return createAll(document, "outbound", CreateOutbound);
}

Result<void> CheckStart(const json::object& inbound) {
  constexpr std::size_t longestSocketPath = 107;
  if (FindText(inbound, "listen").size() > longestSocketPath) return Fail("the socket's path is too long");
  if (FindText(inbound, "protocol") != "wireguard") return {};
  for (const json::object* peer : ClientsOf(inbound))
    if (const std::string_view key = FindText(*peer, "preSharedKey"); !key.empty())
      if (WireGuardKey(key).value_or("").size() != 32)
        return Fail("app/proxyman/inbound: failed to start proxy > a preshared key must have 32 bytes");
  return {};
}

Result<void> CheckFakeDNS(const json::object& document) {
  std::vector<const json::object*> pools = Objects(document, "fakedns");
  if (const json::object* single = FindObject(document, "fakedns")) pools.push_back(single);
  for (const json::object* pool : pools) {
    const std::string range(FindText(*pool, "ipPool"));
    if (!range.contains('/') || !IsRange(range) || Number(*pool, "poolSize") <= 0)
      return Fail("app/dns/fakedns: invalid pool {}", range);
  }
  return {};
}

Result<void> Within(const std::string& step, Result<void> done) {
  if (done || done.error().Is(Panic)) return done;
  return Fail("{} > {}", step, done.error().Text);
}

}  // namespace standin
