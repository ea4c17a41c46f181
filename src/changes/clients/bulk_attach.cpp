#include <map>
#include <unordered_set>

#include "base/logger.h"
#include "changes/clients/bulk.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "model/emails.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;

class Errors {
 public:
  Errors(const char* operation, Emails& texts) : operation_(operation), texts_(texts) {}

  void Add(std::string text) {
    logger::Warning("[{}] {}", operation_, text);
    texts_.push_back(std::move(text));
  }

 private:
  const char* operation_;
  Emails& texts_;
};

struct Member {
  ClientRecord Record;
  changes::InboundIds InboundIds;
};

// Returns each client once, in the order of the request.
Result<std::vector<Member>> findMembers(db::Handle& handle, const Emails& emails, Errors& errors) {
  auto records = TRY(store::ClientRecordsByEmail(handle, emails));
  std::vector<Member> members;
  std::unordered_set<std::string> seen;
  std::vector<std::int64_t> clientIds;
  for (const std::string& email : emails) {
    if (email.empty() || !seen.insert(FoldedEmail(email)).second) continue;
    const auto record = records.find(email);
    if (record == records.end()) {
      errors.Add(email + ": record not found");
      continue;
    }
    clientIds.push_back(record->second.Id);
    members.push_back({.Record = record->second});
  }
  auto inboundIds = TRY(store::GetInboundIdsForRecords(handle, clientIds));
  for (Member& member : members) member.InboundIds = inboundIds[member.Record.Id];
  return members;
}

// Returns the values with which the clients are added to further inbounds.
Result<std::vector<Client>> clientsOf(db::Database& database, const std::vector<Member>& members) {
  Emails emails;
  InboundIds inboundIds;
  for (const Member& member : members) {
    emails.push_back(member.Record.Email);
    inboundIds.insert(inboundIds.end(), member.InboundIds.begin(), member.InboundIds.end());
  }
  const auto flows = TRY(store::EffectiveFlowsByEmails(database, emails));
  const Targets places = TRY(Targets::Find(database, inboundIds));
  std::vector<Client> clients;
  for (const Member& member : members) {
    Client& client = clients.emplace_back(ToClient(member.Record));
    const auto flow = flows.find(client.Email);
    if (flow != flows.end() && !flow->second.empty()) client.Flow = flow->second;
    // Addresses of a client without a tunnel are left over from an earlier one.
    if (places.CountTunnels(member.InboundIds) == 0) client.AllowedIPs.clear();
  }
  return clients;
}

// The clients that are added to one inbound.
struct Join {
  std::vector<Client> Clients;
  Emails Joined;  // those that weren't there yet
};

// Leaves out unknown inbounds, and from the others the clients that they refuse.
std::map<std::int64_t, Join> prepareJoins(Targets& targets, const InboundIds& inboundIds,
                                          std::vector<Client> clients, Errors& errors) {
  std::map<std::int64_t, Join> joins;
  for (const std::int64_t id : inboundIds) {
    if (!targets.Places().contains(id)) {
      errors.Add(fmt::format("inbound {}: record not found", id));
      continue;
    }
    Join& join = joins[id];
    for (Client& client : clients)
      if (const auto prepared = targets.Prepare(id, client); prepared) join.Clients.push_back(client);
      else errors.Add(fmt::format("{} -> inbound {}: {}", client.Email, id, prepared.error().Text));
  }
  return joins;
}

void report(const Join& join, BulkAttachResult& result) {
  const std::unordered_set<std::string> joined(join.Joined.begin(), join.Joined.end());
  for (const Client& client : join.Clients)
    (joined.contains(client.Email) ? result.Attached : result.Skipped).push_back(client.Email);
}

}  // namespace

Result<BulkAttachResult> BulkClients::BulkAttach(const Emails& emails, const InboundIds& inboundIds) {
  BulkAttachResult result;
  if (emails.empty() || inboundIds.empty()) return result;
  const auto turn = locks_.LockClients(emails);
  Errors errors("BulkAttach", result.Errors);
  std::vector<Client> clients = TRY(clientsOf(database_, TRY(findMembers(database_, emails, errors))));
  Targets targets = TRY(Targets::Find(database_, inboundIds));
  const InboundIds wanted = EachOnce(inboundIds);
  auto joins = prepareJoins(targets, wanted, std::move(clients), errors);

  const InboundIds existing = targets.Existing(wanted);
  const auto answers = OnInbounds(
      existing,
      [&](std::int64_t id) -> Result<void> {
        Join& join = joins.at(id);
        join.Joined =
            TRY(inbounds_.AddInboundClient(id, join.Clients, InboundClients::Limits::AsInDirectory));
        return {};
      },
      targets.AtOnce());
  for (std::size_t i = 0; i < existing.size(); ++i)
    if (answers[i]) report(joins.at(existing[i]), result);
    else errors.Add(fmt::format("inbound {}: {}", existing[i], answers[i].error().Text));
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

Result<BulkDetachResult> BulkClients::BulkDetach(const Emails& emails, const InboundIds& inboundIds) {
  BulkDetachResult result;
  if (emails.empty() || inboundIds.empty()) return result;
  const auto turn = locks_.LockClients(emails);
  Errors errors("BulkDetach", result.Errors);
  const std::vector<Member> members = TRY(findMembers(database_, emails, errors));
  const InboundIds ids = EachOnce(inboundIds);
  std::map<std::int64_t, Emails> leaving;
  for (const Member& member : members)
    for (const std::int64_t id : member.InboundIds)
      if (IsAmong(id, ids)) leaving[id].push_back(member.Record.Email);

  InboundIds targets = ids;
  std::erase_if(targets, [&](std::int64_t id) { return !leaving.contains(id); });
  const auto answers = OnInbounds(targets, [&](std::int64_t id) {
    return inbounds_.DelInboundClients(id, leaving.at(id), {.KeepsTraffic = true});
  });
  InboundIds failed;
  for (std::size_t i = 0; i < targets.size(); ++i)
    if (!answers[i]) {
      failed.push_back(targets[i]);
      errors.Add(fmt::format("inbound {}: {}", targets[i], answers[i].error().Text));
    }
  for (const Member& member : members) {
    if (Among(member.InboundIds, ids).empty()) result.Skipped.push_back(member.Record.Email);
    else if (Among(member.InboundIds, failed).empty()) result.Detached.push_back(member.Record.Email);
  }
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

}  // namespace changes
