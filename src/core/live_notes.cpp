#include "core/live_notes.h"

namespace core {
namespace {

std::set<std::string> emailsOf(const Config& config, const std::string& tag) {
  std::set<std::string> emails;
  for (const InboundConfig& inbound : config.InboundConfigs) {
    if (inbound.Tag != tag) continue;
    const json::object settings = ParseJsonObject(inbound.Settings.Text).value_or(json::object());
    for (const char* key : {"clients", "peers"})
      if (const json::array* users = FindArray(settings, key))
        for (const json::value& user : *users) emails.emplace(FindText(user, "email"));
  }
  return emails;
}

bool covers(const HotDiff& plan, const std::string& tag, const std::string& email) {
  const auto isUser = [&](const UserOp& user) { return user.Tag == tag && user.Email == email; };
  return std::ranges::find(plan.RemovedInboundTags, tag) != plan.RemovedInboundTags.end() ||
         std::ranges::any_of(plan.RemovedUsers, isUser) || std::ranges::any_of(plan.AddedUsers, isUser);
}

}  // namespace

void LiveNotes::Added(const std::string& tag, const std::string& email) {
  std::lock_guard lock(mutex_);
  removed_.erase({tag, email});
  forgetFailures(tag, email);
}

void LiveNotes::Removed(const std::string& tag, const std::string& email) {
  std::lock_guard lock(mutex_);
  forgetFailures(tag, email);
  if (!email.empty()) removed_.emplace(tag, email);
}

// An inbound comes and goes with all its users.
void LiveNotes::forgetFailures(const std::string& tag, const std::string& email) {
  std::erase_if(failed_, [&](const User& user) {
    return user.first == tag && (email.empty() || user.second == email);
  });
}

void LiveNotes::Failed(const std::string& tag, const std::string& email) {
  std::lock_guard lock(mutex_);
  failed_.emplace(tag, email);
}

bool LiveNotes::DropsClients(const Config& next) const {
  std::lock_guard lock(mutex_);
  std::map<std::string, std::set<std::string>> listed;
  for (const auto& [tag, email] : removed_) {
    const auto [inbound, isNew] = listed.try_emplace(tag);
    if (isNew) inbound->second = emailsOf(next, tag);
    if (!inbound->second.contains(email)) return true;
  }
  return false;
}

bool LiveNotes::NeedsRestart(const HotDiff& plan) const {
  std::lock_guard lock(mutex_);
  return std::ranges::any_of(failed_,
                             [&](const User& user) { return !covers(plan, user.first, user.second); });
}

void LiveNotes::Settle(const HotDiff& applied) {
  std::lock_guard lock(mutex_);
  std::erase_if(failed_, [&](const User& user) { return covers(applied, user.first, user.second); });
}

void LiveNotes::Clear() {
  std::lock_guard lock(mutex_);
  removed_.clear();
  failed_.clear();
}

}  // namespace core
