/*
 * Finds the reported clients whose subscription ids or Telegram accounts differ from the stored
 * ones, and replaces ids that belong to strangers to the node. KeepSubIdsApart first collects the
 * claims of all inbounds, then looks up who holds the ids, and rewrites the entries last. It needs
 * `here` as StoredNode::Read fills it, because HasClient judges by Attached.
 */
#include "nodes/sync/sub_ids.h"

#include "base/json/json_members.h"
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

std::int64_t accountOf(const json::object& entry) { return IntegerOf(At(entry, "tgId")); }

// Adds what the inbound's clients have there, if it is something else than here.
void addClaims(const InboundRow& inbound, std::set<Claim>& claims, std::set<std::int64_t>& accounts) {
  const std::string& stored = inbound.Here ? inbound.Here->Settings.Text : "";
  // Equal texts can't hold a new claim, so unchanged inbounds are not parsed.
  if (inbound.Settings->Text() == stored) return;
  const SettingsDocument before = ParseOrNone(stored);
  for (const json::value& entry : inbound.Settings->Entries()) {
    if (!entry.is_object()) continue;
    Claim claim = claimOf(entry.get_object());
    const json::object* known = before.FindClient(claim.first);
    if (!known || accountOf(*known) != accountOf(entry.get_object()))
      accounts.insert(accountOf(entry.get_object()));
    // A client without an id claims nothing. A pair of email and id that this inbound has already
    // is no claim either, which is why equal ids that are stored stay.
    if (!claim.second.empty() && !(known && claimOf(*known) == claim)) claims.insert(std::move(claim));
  }
}

// Whether he is on the node, or has left it for good.
bool isKnown(const StoredNode& here, const ClientRecord& client) {
  return client.SyncOrphanedAt || here.HasClient(client.Email);
}

// Tells whether all who have a subscription id are strangers to the node.
class Strangers {
 public:
  Strangers(db::Handle& handle, const StoredNode& here) : handle_(handle), here_(here) {}

  Result<bool> Have(const std::string& subId) {
    // Several clients may claim one id, so each answer is kept and the holders are read once per
    // id.
    const auto known = known_.find(subId);
    if (known != known_.end()) return known->second;
    const auto holders = TRY(store::GetRecordsBySubID(handle_, subId));
    return known_[subId] = std::ranges::none_of(
               holders, [&](const ClientRecord& holder) { return isKnown(here_, holder); });
  }

 private:
  db::Handle& handle_;
  const StoredNode& here_;
  std::unordered_map<std::string, bool> known_;
};

// Returns those of the accounts that only strangers to the node have.
Result<std::set<std::int64_t>> strangersAccounts(db::Handle& handle, const StoredNode& here,
                                                 const std::set<std::int64_t>& accounts) {
  std::set<std::int64_t> strangers, known;
  for (const ClientRecord& holder :
       TRY(store::GetRecordsOfAccounts(handle, {accounts.begin(), accounts.end()})))
    (isKnown(here, holder) ? known : strangers).insert(holder.TgID);
  // One holder who is known to the node is enough to clear an account. If a stranger and a client
  // of the node both have account 7, it is in both sets and is removed here.
  for (const std::int64_t account : known) strangers.erase(account);
  return strangers;
}

}  // namespace

Result<std::set<std::string>> KeepSubIdsApart(db::Handle& handle, StoredNode& here,
                                              const std::vector<InboundRow*>& inbounds) {
  std::set<Claim> claims;
  std::set<std::int64_t> accounts;
  for (const InboundRow* inbound : inbounds) addClaims(*inbound, claims, accounts);
  accounts.erase(0);
  // Found before the early return below, as accounts can be new where no id is.
  here.StrangersAccounts = TRY(strangersAccounts(handle, here, accounts));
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
    // The claim stands if the id is his already, if nobody else has it, or if one of its holders
    // is known to the node. The check that may read the database comes last.
    if (isHis || !names.IsSubIdOfOthers(subId, email) || !TRY(strangers.Have(subId))) continue;
    // Claims are sorted by email. If one client claims two ids of strangers, only the first insert
    // succeeds, and both claims share one fresh id.
    if (changed.insert(email).second) fresh = RandomLowerText(16);  // his claims follow each other
    // The stored id is given only if the email's holder is on the node. Otherwise the entry may be
    // somebody else's with the same email, who would get the holder's id.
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
