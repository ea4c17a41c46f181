#include "core/assembly/outbounds.h"

#include <set>

#include "base/json_members.h"
#include "base/logger.h"
#include "base/text.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace core {
namespace {

bool isXDrive(const json::value& outbound) {
  const json::object* stream = FindObject(outbound, "streamSettings");
  return stream && FindText(*stream, "network") == "xdrive";
}

}  // namespace

void HealOutboundStreams(json::value& outbounds) {
  json::array* list = outbounds.if_array();
  if (!list) return;
  for (json::value& outbound : *list) {
    json::object* stream = FindObject(outbound, "streamSettings");
    if (!stream) continue;
    LiftXhttpSessionIDKeys(*stream);
    json::value* finalmask = stream->if_contains("finalmask");
    if (!finalmask) continue;
    UpgradeLegacyXdns(*finalmask);
    UpgradeLegacyUDPHop(*finalmask);
    NormalizeUDPHop(*finalmask);
  }
}

void DropXDriveOutboundsRefusedByCore(json::value& outbounds, Loader& loader) {
  json::array* list = outbounds.if_array();
  if (!list || std::ranges::none_of(*list, isXDrive)) return;
  std::vector<RawJson> questions;
  for (const json::value& outbound : *list)
    if (isXDrive(outbound)) questions.push_back({SortedJson(outbound)});
  const std::vector<Result<void>> verdicts = loader.ValidateOutbounds(questions);

  auto verdict = verdicts.begin();
  json::array kept;
  for (json::value& outbound : *list) {
    if (!isXDrive(outbound) || *verdict++) kept.push_back(std::move(outbound));
    else
      logger::Warning("Outbound {}: not started, xray-core refuses it: {}", Quoted(FindText(outbound, "tag")),
                      std::prev(verdict)->error().Text);
  }
  *list = std::move(kept);
}

void KeepOutOfKernel(json::value& outbound) {
  if (outbound.is_object() && EqualIgnoringCase(FindText(outbound, "protocol"), "wireguard"))
    EnsureObject(outbound.get_object(), "settings")["noKernelTun"] = true;
}

void MergeSubscriptionOutbounds(json::value& outbounds, const SubscriptionOutbounds& subscriptions) {
  const json::array none;
  const json::array* own = outbounds.is_null() ? &none : outbounds.if_array();
  if (!own || (subscriptions.First.empty() && subscriptions.Last.empty())) return;

  std::set<std::string, std::less<>> taken;
  for (const json::value& outbound : *own) taken.emplace(FindText(outbound, "tag"));
  json::array merged;
  const auto add = [&](const std::vector<json::value>& added) {
    for (const json::value& outbound : added) {
      const std::string_view tag = FindText(outbound, "tag");
      if (!tag.empty() && !taken.emplace(tag).second)
        logger::Warning("Outbound {} of a subscription: not used, its tag is taken", Quoted(tag));
      else merged.push_back(outbound);
    }
  };
  add(subscriptions.First);
  merged.insert(merged.end(), own->begin(), own->end());
  add(subscriptions.Last);
  outbounds = std::move(merged);
}

}  // namespace core
