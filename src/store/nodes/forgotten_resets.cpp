// A client's traffic is what his nodes count, and the rest, which was used beside them. The nodes still have
// their part. So the rest is all that must be put right, and his sum is exact as soon as they have reported,
// in whatever order they come back.
#include "store/nodes/forgotten_resets.h"

#include "base/json/json.h"
#include "base/maps.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "model/clients/dates.h"
#include "model/inbounds/document.h"
#include "store/directory/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/reports.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/limits.h"
#include "store/traffic/masters.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

using Documents = std::vector<SettingsDocument>;  // of the node's inbounds

// A client of whom the node was told. Known is null if he has only come there since the copy was made.
struct ToldClient {
  const ClientGlobalTraffic& Told;
  const ClientTraffic& There;
  const ClientTraffic& Here;
  const NodeClientTraffic* Known = nullptr;
  MovedBytes Beside;  // as the copy has it
};

// Whether the client was corrected already, by what another node had been told; see `correct`. What he has
// used here since then counts, too.
bool isCorrected(const ToldClient& client) { return client.Known && !client.Known->ResetCount; }

// Whether Ann was reset since the copy was made. The node may also have been told of her because it has
// renewed her, for which this panel makes up by itself, or because she has come there: then she was reset if
// less is told of what she has used beside her nodes than the copy has.
bool isReset(const ToldClient& client) {
  const auto& [told, there, here, known, beside] = client;
  if (known) return known->ResetCount.value_or(there.ResetCount) >= there.ResetCount;
  return UsedTraffic(told.BesideUp, told.BesideDown) < UsedTraffic(beside.Up, beside.Down);
}

// Returns the sum without what the merges of nodes are to add: what this one counts, and at first also what
// the others do, as the reset has zeroed them, too.
MovedBytes sumOf(const ToldClient& client) {
  const auto& [told, there, here, known, beside] = client;
  const bool isCharged = known && known->IsBaseline;
  const auto add = [&](std::int64_t onNodes, std::int64_t charged, std::int64_t rest, std::int64_t restHere) {
    if (!isCorrected(client)) return ClampCounter(rest);
    onNodes -= isCharged ? charged : 0;
    rest = std::max(rest, restHere);
    return rest < 0 ? ClampCounter(onNodes + rest) : UsedTraffic(onNodes, rest);
  };
  return {add(here.Up - beside.Up, known ? known->Up : 0, told.BesideUp, beside.Up),
          add(here.Down - beside.Down, known ? known->Down : 0, told.BesideDown, beside.Down)};
}

NodeClientTraffic baselineOf(const ToldClient& client) {
  NodeClientTraffic next = *client.Known;
  next.ClientId = client.Here.Id;
  next.Up = next.Down = 0;
  next.ResetCount = client.There.ResetCount;
  next.IsBaseline = true;
  next.MayLackReset = false;
  return next;
}

Result<void> saveSums(Write& write, const std::vector<ToldClient>& clients) {
  json::array sums;
  std::vector<std::string> emails;
  for (const ToldClient& client : clients) {
    const auto [up, down] = sumOf(client);
    sums.push_back(json::array{client.Here.Email, up, down});
    emails.push_back(client.Here.Email);
  }
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  TRY(ClearGlobalTraffic(write, emails));
  TRY(write.Execute("UPDATE client_traffics SET up = given.next_up, down = given.next_down FROM " +
                        db::Given(write, "name", {"next_up", "next_down"}) + " WHERE email = given.name",
                    CompactJson(sums)));
  return AdjustGroupBaselinesForRestoredTraffic(write, emails);
}

// Returns whom an operator has switched off since the copy was made. `off` has the clients who are off on the
// node, their emails there by those here. An operator dates their entries anew, and a push that repeats how
// their limits have ended them does not.
Result<std::vector<std::string>> switchedOff(Write& write, const Documents& there,
                                             const std::map<std::string, std::string>& off) {
  if (off.empty()) return std::vector<std::string>();
  std::unordered_map<std::string, UnixMs> dates;
  for (const SettingsDocument& settings : there)
    for (const auto& [email, emailThere] : off)
      if (const json::object* entry = settings.FindClient(emailThere))
        dates[email] = std::max(dates[email], DateOf(*entry));
  std::vector<std::string> decided;
  for (const auto& [email, date] : TRY((write.Query<std::string, UnixMs>(
           "SELECT email, updated_at FROM clients WHERE " + db::In(write, "email"), db::List(KeysOf(off))))))
    if (!dates[email] || dates[email] > date) decided.push_back(email);
  return decided;
}

// Whoever was ended by his quota goes on with the next charge, unless an operator has switched him off since.
// What is noted of a client at his other nodes loses its ResetCount, by which isCorrected knows him when they
// are merged.
Result<void> correct(Write& write, const Documents& settings, const std::vector<ToldClient>& clients) {
  std::vector<std::int64_t> corrected;
  std::map<std::string, std::string> off;
  std::vector<NodeClientTraffic> baselines;
  for (const ToldClient& client : clients) {
    const auto& [told, there, here, known, beside] = client;
    if (known) baselines.push_back(baselineOf(client));
    if (isCorrected(client)) continue;
    corrected.push_back(here.Id);
    if (!here.Enable && !there.Enable && !IsEndedByLimits(there)) off[here.Email] = there.Email;
  }
  TRY(saveSums(write, clients));
  TRY(SetClientsEnabled(write, TRY(switchedOff(write, settings, off)), false));
  TRY(db::Send(write,
               "UPDATE node_client_traffics SET up = 0, down = 0, reset_count = NULL WHERE " +
                   db::InNumbers(write, "client_id"),
               db::List(corrected)));
  return SaveNodeClients(write, baselines);
}

// The node's clients as the copy has them.
class KnownClients {
 public:
  KnownClients(const std::vector<NodeClient>& clients, const std::unordered_set<std::int64_t>& reported) {
    for (const NodeClient& client : clients) {
      if (client.Row.RowId && reported.contains(*client.Row.RowId))
        byRow_.emplace(*client.Row.RowId, &client);
      else byEmail_.emplace(client.Row.Email, &client);
    }
  }

  // Returns null for one who has come there since. Others may have got another name, or were deleted and made
  // anew.
  const NodeClient* Find(const ClientTraffic& there) const {
    if (const auto found = byRow_.find(there.Id); found != byRow_.end()) return found->second;
    return ValueIn(byEmail_, there.Email).value_or(nullptr);
  }

 private:
  std::unordered_map<std::int64_t, const NodeClient*> byRow_;
  std::unordered_map<std::string_view, const NodeClient*> byEmail_;  // whose rows are gone, or aren't known
};

// Returns what the client is called here, or "" if he was deleted.
std::string emailOf(const ClientGlobalTraffic& told, const NodeClient* known) {
  return known ? known->Email.value_or("") : told.Email;
}

Documents settingsOf(const std::vector<Inbound>& report) {
  Documents settings;
  for (const Inbound& inbound : report)
    if (auto document = SettingsDocument::Parse(inbound.Settings.Text))
      settings.push_back(*std::move(document));
  return settings;
}

// Returns those of the clients who aren't on the node here, unless they have proved to be there.
Result<std::unordered_set<std::string>> findStrangers(Write& write, std::int64_t nodeId,
                                                      const Documents& settings,
                                                      const std::vector<std::string>& emails,
                                                      bool isOlderCopy) {
  std::unordered_set<std::string> strangers(emails.begin(), emails.end());
  for (const auto& [inboundId, attached] : TRY(AttachmentsOfNode(write, nodeId)))
    for (const std::string& email : attached) strangers.erase(email);
  for (const auto& [email, record] : TRY(ClientRecordsByEmail(write, emails)))
    if (std::ranges::any_of(settings, [&](const SettingsDocument& there) {
          return HasSameClient(there, email, record, isOlderCopy);
        }))
      strangers.erase(email);
  return strangers;
}

}  // namespace

Result<void> MakeUpForResets(Write& write, std::int64_t nodeId, const std::vector<Inbound>& report,
                             const std::vector<ClientGlobalTraffic>& told, bool isOlderCopy) {
  if (told.empty()) return {};
  std::unordered_map<std::string_view, const ClientTraffic*> there;
  std::unordered_set<std::int64_t> rows;
  for (const Inbound& inbound : report)
    for (const ClientTraffic& row : inbound.ClientStats)
      if (there.emplace(row.Email, &row).second) rows.insert(row.Id);
  const auto ofNode = TRY(ClientsOfNode(write, nodeId));
  const KnownClients known(ofNode, rows);

  std::vector<std::pair<const ClientGlobalTraffic*, const NodeClient*>> found;
  std::vector<std::string> emails;
  for (const ClientGlobalTraffic& one : told) {
    const auto reported = there.find(one.Email);
    if (reported == there.end()) continue;
    found.emplace_back(&one, known.Find(*reported->second));
    emails.push_back(emailOf(one, found.back().second));
  }
  std::unordered_set<std::string> resetHere;  // since the copy was made; the node has yet to hear of it
  for (NodePendingReset& reset : TRY(PendingNodeResets(write, nodeId)))
    resetHere.insert(std::move(reset.Email));
  const Documents settings = settingsOf(report);
  const auto strangers = TRY(findStrangers(write, nodeId, settings, emails, isOlderCopy));
  const auto here = TRY(ClientTrafficsByEmail(write, emails));
  const auto beside = TRY(TrafficBesideNodes(write, emails));
  std::vector<ToldClient> clients;
  for (const auto& [one, before] : found) {
    const std::string email = emailOf(*one, before);
    const auto row = here.find(email);
    if (row == here.end() || resetHere.contains(email) || strangers.contains(email)) continue;
    const ToldClient client{*one, *there.at(one->Email), row->second, before ? &before->Row : nullptr,
                            beside.at(email)};
    if (isReset(client)) clients.push_back(client);
  }
  return clients.empty() ? Result<void>() : correct(write, settings, clients);
}

}  // namespace store
