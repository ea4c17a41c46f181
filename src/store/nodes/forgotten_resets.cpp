#include "store/nodes/forgotten_resets.h"

#include "base/json/json.h"
#include "db/expressions.h"
#include "store/nodes/reports.h"
#include "store/traffic/counters.h"
#include "store/traffic/limits.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

// A client of whom the node was told. Known is null if he has only come there since the copy was made.
struct ToldClient {
  const ClientGlobalTraffic& Told;
  const ClientTraffic& There;
  const ClientTraffic& Here;
  const NodeClientTraffic* Known = nullptr;
};

// A node is also told anew of whoever was renewed there, which its counters tell, and of whoever has come
// there: only a reset makes the sum smaller than the one here.
bool isReset(const ToldClient& client) {
  if (client.Known)
    return client.Known->ResetCount.value_or(client.There.ResetCount) >= client.There.ResetCount;
  return UsedTraffic(client.Told.Up, client.Told.Down) < UsedTraffic(client.Here.Up, client.Here.Down);
}

NodeClientTraffic baselineOf(const ToldClient& client, std::int64_t nodeId) {
  const auto& [told, there, here, known] = client;
  NodeClientTraffic next = known ? *known : NodeClientTraffic{.NodeId = nodeId, .Email = told.Email};
  next.ClientId = here.Id;
  next.RowId = there.Id;
  next.Up = told.OwnUp;
  next.Down = told.OwnDown;
  next.ResetCount = there.ResetCount;
  next.IsBaseline = true;
  next.MayLackReset = false;
  return next;
}

// Each node was told nearly the same sum, and the latest is the largest.
Result<void> raiseCounters(Write& write, const std::vector<ToldClient>& clients) {
  json::array sums;
  for (const auto& [told, there, here, known] : clients)
    sums.push_back(json::array{here.Email, told.Up, told.Down});
  TRY(write.Execute(
      fmt::format("UPDATE client_traffics SET up = {}, down = {} FROM {} WHERE email = given.name",
                  db::GreatestExpr(write, "up", "given.told_up"),
                  db::GreatestExpr(write, "down", "given.told_down"),
                  db::Given(write, "name", {"told_up", "told_down"})),
      CompactJson(sums)));
  return {};
}

// Whoever has no baseline was reset with what another node has told. Who was ended by his quota goes on with
// the next charge, unless an operator has disabled him since.
Result<void> resetAll(Write& write, std::int64_t nodeId, const std::vector<ToldClient>& clients) {
  std::vector<std::string> reset, disabled;
  std::vector<NodeClientTraffic> baselines;
  for (const ToldClient& client : clients) {
    const auto& [told, there, here, known] = client;
    if (!known || known->IsBaseline) reset.push_back(here.Email);
    if (!here.Enable && !there.Enable && there.EndedBy.empty()) disabled.push_back(here.Email);
    baselines.push_back(baselineOf(client, nodeId));
  }
  TRY(ResetClientTraffics(write, reset));
  TRY(SetClientsEnabled(write, disabled, false));
  TRY(raiseCounters(write, clients));
  return SaveNodeClients(write, baselines);
}

// The node's clients as the copy has them.
class KnownClients {
 public:
  explicit KnownClients(const std::vector<NodeClient>& clients) {
    for (const NodeClient& client : clients) {
      if (client.Row.RowId) byRow_.emplace(*client.Row.RowId, &client);
      else byEmail_.emplace(client.Row.Email, &client);
    }
  }

  // Returns null for one who has come there since. Others may have got another name.
  const NodeClient* Find(const ClientTraffic& there) const {
    if (const auto found = byRow_.find(there.Id); found != byRow_.end()) return found->second;
    const auto found = byEmail_.find(there.Email);
    return found == byEmail_.end() ? nullptr : found->second;
  }

 private:
  std::unordered_map<std::int64_t, const NodeClient*> byRow_;
  std::unordered_map<std::string_view, const NodeClient*> byEmail_;
};

// Returns what the client is called here, or "" if he was deleted.
std::string emailOf(const ClientGlobalTraffic& told, const NodeClient* known) {
  return known ? known->Email.value_or("") : told.Email;
}

}  // namespace

Result<void> MakeUpForResets(Write& write, std::int64_t nodeId, const std::vector<Inbound>& report,
                             const std::vector<ClientGlobalTraffic>& told) {
  if (told.empty()) return {};
  std::unordered_map<std::string_view, const ClientTraffic*> there;
  for (const Inbound& inbound : report)
    for (const ClientTraffic& row : inbound.ClientStats) there.emplace(row.Email, &row);
  const auto ofNode = TRY(ClientsOfNode(write, nodeId));
  const KnownClients known(ofNode);

  std::vector<std::pair<const ClientGlobalTraffic*, const NodeClient*>> found;
  std::vector<std::string> emails;
  for (const ClientGlobalTraffic& one : told) {
    const auto reported = there.find(one.Email);
    if (reported == there.end()) continue;
    found.emplace_back(&one, known.Find(*reported->second));
    emails.push_back(emailOf(one, found.back().second));
  }
  const auto here = TRY(ClientTrafficsByEmail(write, emails));
  std::vector<ToldClient> clients;
  for (const auto& [one, before] : found) {
    const auto row = here.find(emailOf(*one, before));
    if (row == here.end()) continue;
    const ToldClient client{*one, *there.at(one->Email), row->second, before ? &before->Row : nullptr};
    if (isReset(client)) clients.push_back(client);
  }
  return resetAll(write, nodeId, clients);
}

}  // namespace store
