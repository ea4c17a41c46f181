/*
 * Maps tags to ids, to fingerprints of pushed forms and, for adopted inbounds, to the tag on the
 * node, all under one mutex. A fresh list from the node passes through setAll, which compares it
 * with the old ids to detect renames before it replaces them. Pushes are noted and compared by
 * fingerprint, independently of that list. Forgetting an inbound clears its entries in all three
 * maps.
 */
#include "runtime/node/known_inbounds.h"

#include "model/inbounds/tags.h"

namespace runtime {

std::span<const Field> RemoteInboundOption::Fields() {
  static constexpr Field fields[] = {
      Key<&RemoteInboundOption::Id>("id"),
      Key<&RemoteInboundOption::Tag>("tag"),
      Key<&RemoteInboundOption::Remark>("remark"),
      Key<&RemoteInboundOption::Listen>("listen"),
      Key<&RemoteInboundOption::Protocol>("protocol"),
      Key<&RemoteInboundOption::Port>("port"),
  };
  return fields;
}

std::optional<std::int64_t> KnownInbounds::FindId(const std::string& tag) const {
  const std::lock_guard lock(mutex_);
  auto found = ids_.find(tag);
  // The exact tag wins; the form with or without the node's prefix is only a fallback.
  if (found == ids_.end()) found = ids_.find(OtherTagForm(tag, nodeId_));
  return found == ids_.end() ? std::nullopt : std::optional(found->second);
}

void KnownInbounds::SetId(const std::string& tag, std::int64_t id) {
  const std::lock_guard lock(mutex_);
  ids_[tag] = id;
}

void KnownInbounds::setAll(std::map<std::string, std::int64_t> ids) {
  const std::lock_guard lock(mutex_);
  // An inbound that was renamed on the node keeps its id.
  std::map<std::int64_t, std::string> renamed;
  // Collects listed tags that are new in both forms. If "a" had id 7 and the node now lists "b"
  // with 7, this gives 7 -> "b", and the next loop adopts "b" for "a".
  for (const auto& [tag, id] : ids)
    if (!ids_.contains(tag) && !ids_.contains(OtherTagForm(tag, nodeId_))) renamed[id] = tag;
  for (const auto& [tag, id] : ids_)
    if (const auto found = renamed.find(id); found != renamed.end() && !ids.contains(tag))
      adopted_[tag] = adopted_[OtherTagForm(tag, nodeId_)] = found->second;
  // This must precede the next loop, where ids.at would throw for an adopted tag that the node no
  // longer lists. There, emplace leaves the id of a listed tag as it is.
  std::erase_if(adopted_, [&](const auto& alias) { return !ids.contains(alias.second); });
  for (const auto& [tag, tagThere] : adopted_) ids.emplace(tag, ids.at(tagThere));
  ids_ = std::move(ids);
}

bool KnownInbounds::IsPushed(const std::string& tag, const std::string& fingerprint) const {
  const std::lock_guard lock(mutex_);
  const auto found = pushed_.find(tag);
  return found != pushed_.end() && found->second == fingerprint;
}

void KnownInbounds::NotePush(const std::string& tag, const std::string& fingerprint) {
  const std::lock_guard lock(mutex_);
  pushed_[tag] = fingerprint;
}

void KnownInbounds::AdvancePush(const std::string& tag, const std::string& old,
                                const std::string& fingerprint) {
  const std::lock_guard lock(mutex_);
  // If another push was noted meanwhile, or the push was forgotten, the entry stays as it is, so a
  // late caller can't mark an outdated form as current.
  if (const auto found = pushed_.find(tag); found != pushed_.end() && found->second == old)
    found->second = fingerprint;
}

void KnownInbounds::ForgetPush(const std::string& tag) {
  const std::lock_guard lock(mutex_);
  // NotePush files the fingerprint under the tag as given, so either form may hold one.
  pushed_.erase(tag);
  pushed_.erase(OtherTagForm(tag, nodeId_));
}

void KnownInbounds::ForgetPushes() {
  const std::lock_guard lock(mutex_);
  pushed_.clear();
}

void KnownInbounds::Forget(const std::string& tag) {
  const std::lock_guard lock(mutex_);
  adopted_.erase(tag);
  for (const std::string& form : {tag, OtherTagForm(tag, nodeId_)}) {
    ids_.erase(form);
    pushed_.erase(form);
  }
}

void KnownInbounds::Adopt(const std::string& tag, const RemoteInboundOption& inbound) {
  const std::lock_guard lock(mutex_);
  // The node's own tag needs an id too, as setAll keeps an adoption only while that tag is listed.
  ids_[inbound.Tag] = inbound.Id;
  ids_[tag] = inbound.Id;
  adopted_[tag] = inbound.Tag;
}

std::map<std::string, std::string> KnownInbounds::Adopted() const {
  const std::lock_guard lock(mutex_);
  return adopted_;
}

std::string KnownInbounds::TagThere(const std::string& tag) const {
  const std::lock_guard lock(mutex_);
  const auto adopted = adopted_.find(tag);
  return adopted == adopted_.end() ? TagOnNode(tag, nodeId_) : adopted->second;
}

}  // namespace runtime
