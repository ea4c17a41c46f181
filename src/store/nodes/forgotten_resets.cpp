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
  return {.NodeId = nodeId,
          .Email = client.Told.Email,
          .ClientId = client.Here.Id,
          .RowId = client.There.Id,
          .Up = client.Told.OwnUp,
          .Down = client.Told.OwnDown,
          .ResetCount = client.There.ResetCount,
          .Moved = client.Known ? client.Known->Moved : ""};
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

}  // namespace

Result<void> MakeUpForResets(Write& write, std::int64_t nodeId, const std::vector<Inbound>& report,
                             const std::vector<ClientGlobalTraffic>& told) {
  if (told.empty()) return {};
  std::unordered_map<std::string_view, const ClientTraffic*> there;
  for (const Inbound& inbound : report)
    for (const ClientTraffic& row : inbound.ClientStats) there.emplace(row.Email, &row);
  const auto ofNode = TRY(ClientsOfNode(write, nodeId));
  std::unordered_map<std::string_view, const NodeClient*> known;
  for (const NodeClient& client : ofNode) known.emplace(client.Row.Email, &client);

  const auto knownAs = [&](const ClientGlobalTraffic& client) {
    const auto found = known.find(client.Email);
    return found == known.end() ? nullptr : found->second;
  };
  const auto emailOf = [&](const ClientGlobalTraffic& client) {
    const NodeClient* found = knownAs(client);
    return found ? found->Email.value_or("") : client.Email;
  };

  std::vector<std::string> emails;
  for (const ClientGlobalTraffic& client : told) emails.push_back(emailOf(client));
  const auto here = TRY(ClientTrafficsByEmail(write, emails));
  std::vector<ToldClient> clients;
  for (const ClientGlobalTraffic& one : told) {
    const auto reported = there.find(one.Email);
    const auto row = here.find(emailOf(one));
    if (reported == there.end() || row == here.end()) continue;
    const NodeClient* found = knownAs(one);
    const ToldClient client{one, *reported->second, row->second, found ? &found->Row : nullptr};
    if (isReset(client)) clients.push_back(client);
  }
  return resetAll(write, nodeId, clients);
}

}  // namespace store
