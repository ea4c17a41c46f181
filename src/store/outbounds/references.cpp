/*
 * Moves stored references from old outbound tags to new ones: first the panel's own setting, then
 * nodes, inbounds and traffic counters. In the first three, each value is read once and looked up
 * once, so two outbounds can even swap their tags.
 */
#include "store/outbounds/references.h"

#include "base/maps.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

Result<void> renameInNodes(Write& write, const OutboundRenames& renames) {
  const auto nodes = write.Query<std::int64_t, std::string>("SELECT id, outbound_tag FROM nodes");
  for (const auto& [id, tag] : TRY(nodes))
    if (const auto next = ValueIn(renames, tag))
      TRY(write.Execute("UPDATE nodes SET outbound_tag = ? WHERE id = ?", *next, id));
  return {};
}

Result<void> renameInInbounds(Write& write, const OutboundRenames& renames) {
  // Only inbounds that run on this panel are followed, not those on nodes.
  const auto inbounds = write.Query<std::int64_t, std::string>(
      "SELECT id, settings FROM inbounds WHERE protocol = 'mtproto' AND node_id IS NULL");
  for (const auto& [id, text] : TRY(inbounds)) {
    auto settings = ParseJsonObject(text);
    // Settings that aren't a JSON object are skipped, so they can't block the renaming.
    const auto next = settings ? ValueIn(renames, FindText(*settings, "outboundTag")) : std::nullopt;
    if (!next) continue;
    (*settings)["outboundTag"] = *next;
    TRY(SetInboundSettings(write, id, WrittenJson(*settings)));
  }
  return {};
}

}  // namespace

Result<void> RenameOutbounds(Write& write, const Settings& settings, const OutboundRenames& renames) {
  const char* ofPanel = KeyOf(&AllSetting::PanelOutbound);
  const auto forPanel = TRY(settings.GetStored(write, ofPanel));
  if (const auto next = ValueIn(renames, forPanel.value_or("")))
    TRY(settings.SetAll(write, {{ofPanel, *next}}));
  TRY(renameInNodes(write, renames));
  TRY(renameInInbounds(write, renames));
  // A counter moves only if none has the new tag yet, so two rows never end up under one tag.
  // Otherwise the old row stays as it is.
  for (const auto& [from, to] : renames)
    TRY(
        write.Execute("UPDATE outbound_traffics SET tag = ? WHERE tag = ? AND "
                      "NOT EXISTS (SELECT 1 FROM outbound_traffics WHERE tag = ?)",
                      to, from, to));
  return {};
}

}  // namespace store
