#include "nodes/sync/sub_ids.h"

#include "base/random.h"
#include "model/emails.h"
#include "nodes/sync/entries.h"
#include "store/directory/names.h"
#include "store/directory/rows.h"

namespace nodes {
namespace {

using Claim = std::pair<std::string, std::string>;  // a client's email, and his subscription id there

Claim claimOf(const json::object& entry) {
  return {std::string(EmailOf(entry)), std::string(FindText(entry, "subId"))};
}

// Adds those of the inbound's clients who have another id there than here.
void addClaims(const InboundRow& inbound, std::set<Claim>& claims) {
  const std::string& stored = inbound.Here ? inbound.Here->Settings.Text : "";
  if (inbound.Settings->Text() == stored) return;
  const SettingsDocument before = ParseOrNone(stored);
  for (const json::value& entry : inbound.Settings->Entries()) {
    if (!entry.is_object()) continue;
    Claim claim = claimOf(entry.get_object());
    const json::object* known = before.FindClient(claim.first);
    if (!claim.second.empty() && !(known && claimOf(*known) == claim)) claims.insert(std::move(claim));
  }
}

// Tells whether those who have an id are strangers to the node: nobody is on it, or has left it for good.
class Strangers {
 public:
  Strangers(db::Handle& handle, const StoredNode& here) : handle_(handle), here_(here) {}

  Result<bool> Have(const std::string& subId) {
    const auto known = known_.find(subId);
    if (known != known_.end()) return known->second;
    const auto holders = TRY(store::GetRecordsBySubID(handle_, subId));
    const auto isKnown = [&](const ClientRecord& holder) {
      return holder.SyncOrphanedAt || here_.HasClient(holder.Email);
    };
    return known_[subId] = std::ranges::none_of(holders, isKnown);
  }

 private:
  db::Handle& handle_;
  const StoredNode& here_;
  std::unordered_map<std::string, bool> known_;
};

}  // namespace

Result<std::set<std::string>> KeepSubIdsApart(db::Handle& handle, const StoredNode& here,
                                              const std::vector<InboundRow*>& inbounds) {
  std::set<Claim> claims;
  for (const InboundRow* inbound : inbounds) addClaims(*inbound, claims);
  std::set<std::string> changed;
  if (claims.empty()) return changed;
  std::vector<std::string> emails, subIds;
  for (const auto& [email, subId] : claims) {
    emails.push_back(email);
    subIds.push_back(subId);
  }
  const auto names = TRY(store::ClientNames::Find(handle, emails, subIds));
  Strangers strangers(handle, here);
  std::map<Claim, std::string> own;  // the ids that they get instead
  std::string fresh;
  for (const Claim& claim : claims) {
    const auto& [email, subId] = claim;
    const ClientRecord* holder = names.HolderOf(email);
    const bool isHis = holder && holder->SubID == subId;
    if (isHis || !names.IsSubIdOfOthers(subId, email) || !TRY(strangers.Have(subId))) continue;
    if (changed.insert(email).second) fresh = RandomLowerText(16);  // his claims follow each other
    own[claim] = holder && here.HasClient(email) && !holder->SubID.empty() ? holder->SubID : fresh;
  }
  if (own.empty()) return changed;
  for (InboundRow* inbound : inbounds)
    inbound->Settings->ChangeClients([&](json::object& entry) {
      const auto next = own.find(claimOf(entry));
      if (next == own.end()) return false;
      entry["subId"] = next->second;
      return true;
    });
  return changed;
}

}  // namespace nodes
