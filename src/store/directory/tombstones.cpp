#include "store/directory/tombstones.h"

#include "base/errand.h"

namespace store {
namespace {

constexpr UnixMs lifetime = 90'000;

}  // namespace

void ClientTombstones::Add(const std::vector<std::string>& emails) {
  const UnixMs now = clock_();
  const std::lock_guard lock(mutex_);
  if (Errand::IsVoid()) return;  // the client was deleted from another database
  for (const std::string& email : emails)
    if (!email.empty()) stamps_[email] = now;
  std::erase_if(stamps_, [&](const auto& stamp) { return stamp.second < now - lifetime; });
}

void ClientTombstones::Withdraw(const std::vector<std::string>& emails) {
  const std::lock_guard lock(mutex_);
  for (const std::string& email : emails) stamps_.erase(email);
}

void ClientTombstones::Clear() {
  const std::lock_guard lock(mutex_);
  stamps_.clear();
}

bool ClientTombstones::Has(const std::string& email) {
  const std::lock_guard lock(mutex_);
  const auto stamp = stamps_.find(email);
  return stamp != stamps_.end() && stamp->second >= clock_() - lifetime;
}

bool ClientTombstones::StripTombstonedClients(SettingsDocument& settings) {
  return settings.RemoveClients(
      [&](const json::object& client) { return Has(std::string(EmailOf(client))); });
}

}  // namespace store
