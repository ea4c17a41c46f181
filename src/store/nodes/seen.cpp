/*
 * Maintains node_seen_inbounds, which holds the form, settings, tag and id under which a node last
 * had each inbound. SaveSeenInbounds replaces whole rows, while SetSeenIds and SetSeenSettings
 * change single columns of rows found by tag. The readers key the rows by the id here or by the id
 * on the node. NoteEdit is called with both versions of an inbound and corrects the seen values
 * through noteEdit, so that an edit which restores an old value still shows as a change.
 */
#include "store/nodes/seen.h"

#include "base/json/json_members.h"
#include "db/record.h"
#include "model/inbounds/pushed_fields.h"
#include "model/inbounds/settings.h"
#include "store/nodes/pending.h"

namespace store {
namespace {

// A value that is changed back to what was seen would pass for unchanged. So the one that it had in between
// then counts as seen. `before` and `now` are objects.
Result<void> noteEdit(Write& write, std::int64_t inboundId, const char* column, const json::value& before,
                      const json::value& now) {
  if (EqualJson(before, now)) return {};
  // A column name can't be bound as a parameter, so it is put into the text. It must stay a
  // literal, as the "form" and "settings" that NoteEdit passes.
  const auto found = TRY(write.Query<std::string>(
      fmt::format("SELECT {} FROM node_seen_inbounds WHERE inbound_id = ?", column), inboundId));
  auto seen = ParseJsonObject(found.empty() ? "" : found.front(), OneBlock());
  if (!seen) return {};  // nothing was seen yet
  bool isAnyBack = false;
  // Both sides are walked, so that members that were added or removed count as well. A key on both
  // sides comes up twice, but by then its seen value is the one from `before`, and it is skipped.
  for (const json::value* side : {&before, &now})
    for (const auto& member : side->as_object()) {
      const std::string_view key = member.key();
      // Say 1 was seen, and the value went from 1 to 2 and now back to 1. The seen value becomes
      // 2, so that 1 differs from it and is recognized as a change made here. The first edit, from
      // 1 to 2, is skipped, as 2 isn't what was seen.
      if (EqualJson(At(before, key), At(now, key)) || !EqualJson(At(*seen, key), At(now, key))) continue;
      (*seen)[key] = At(before, key);
      isAnyBack = true;
    }
  if (!isAnyBack) return {};
  return write.Execute(fmt::format("UPDATE node_seen_inbounds SET {} = ? WHERE inbound_id = ?", column),
                       CompactJson(*seen), inboundId);
}

}  // namespace

Result<std::vector<SeenInbound>> SeenInbounds(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<SeenInbound>(handle, "WHERE node_id = ?", nodeId);
}

Result<std::map<std::int64_t, std::string>> SeenForms(db::Handle& handle, std::int64_t nodeId) {
  return handle.QueryAs<std::map<std::int64_t, std::string>>(
      "SELECT inbound_id, form FROM node_seen_inbounds WHERE node_id = ?", nodeId);
}

Result<std::int64_t> IdOnNode(db::Handle& handle, std::int64_t inboundId) {
  const auto ids = TRY(
      handle.Query<std::int64_t>("SELECT id_there FROM node_seen_inbounds WHERE inbound_id = ?", inboundId));
  // No row and a stored 0, as PushAllAnew leaves it, both mean that the id isn't known.
  return ids.empty() ? 0 : ids.front();
}

Result<std::map<std::int64_t, std::string>> SeenTags(db::Handle& handle, std::int64_t nodeId) {
  // Rows whose id isn't known all have the key 0, so that entry stands for no particular inbound.
  return handle.QueryAs<std::map<std::int64_t, std::string>>(
      "SELECT id_there, tag FROM node_seen_inbounds WHERE node_id = ?", nodeId);
}

Result<std::unordered_set<std::int64_t>> SeenIdsOfStored(db::Handle& handle, std::int64_t nodeId) {
  // What was seen can outlast the inbound itself. An id that SeenTags has and this lacks belongs
  // to an inbound that was deleted here.
  return handle.QueryAs<std::unordered_set<std::int64_t>>(
      "SELECT id_there FROM node_seen_inbounds WHERE node_id = ? AND inbound_id IN (SELECT id FROM inbounds)",
      nodeId);
}

Result<void> SaveSeenInbounds(Write& write, const std::vector<SeenInbound>& inbounds) {
  for (const SeenInbound& inbound : inbounds) {
    // A tag may have moved to another inbound. With 5 under "a" and 6 under "b", saving 5 under
    // "b" removes both rows and leaves one.
    TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ? AND (inbound_id = ? OR tag = ?)",
                      inbound.NodeId, inbound.InboundId, inbound.Tag));
    TRY(db::Insert(write, inbound));
  }
  return {};
}

Result<void> SetSeenIds(Write& write, std::int64_t nodeId, const std::vector<Inbound>& there) {
  for (const Inbound& inbound : there)
    TRY(write.Execute("UPDATE node_seen_inbounds SET id_there = ? WHERE node_id = ? AND tag = ?", inbound.Id,
                      nodeId, inbound.Tag));
  return {};
}

Result<void> SetSeenSettings(Write& write, std::int64_t nodeId, const std::string& tag,
                             const std::string& settings) {
  return write.Execute("UPDATE node_seen_inbounds SET settings = ? WHERE node_id = ? AND tag = ?", settings,
                       nodeId, tag);
}

Result<void> NoteAddedInbound(Write& write, const SeenInbound& inbound) {
  // An origin would say that the node has had the inbound already.
  TRY(write.Execute("UPDATE inbounds SET origin_node_guid = '' WHERE id = ?", inbound.InboundId));
  return SaveSeenInbounds(write, {inbound});
}

Result<void> NoteEdit(Write& write, const Inbound& before, const Inbound& now) {
  if (!now.NodeID) return {};
  // The form and the settings are compared apart, each with its own column. Clients are left out,
  // so an edit of clients alone changes nothing that was seen, but still marks the node.
  TRY(noteEdit(write, now.Id, "form", TRY(ParseJson(PushedForm(before))), TRY(ParseJson(PushedForm(now)))));
  TRY(noteEdit(write, now.Id, "settings", SettingsWithoutClients(before.Settings.Text),
               SettingsWithoutClients(now.Settings.Text)));
  return MarkNodeDirty(write, now.NodeID);
}

Result<void> ForgetSeenInbound(Write& write, std::int64_t inboundId) {
  return write.Execute("DELETE FROM node_seen_inbounds WHERE inbound_id = ?", inboundId);
}

}  // namespace store
