#include <map>
#include <set>
#include <unordered_set>

#include "base/random.h"
#include "base/text.h"
#include "changes/clients/bulk.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "model/client_rules.h"
#include "model/emails.h"
#include "store/client_names.h"
#include "store/devices.h"

namespace changes {
namespace {

using Ids = std::vector<std::int64_t>;

// A payload on its way.
struct Entry {
  ClientCreatePayload Payload;
  bool IsReused = false;  // the client exists already
  std::string Reason;  // why it is left out, "" while it isn't
};

// Whoever of one request comes first with an email or a subscription id has it.
struct Names {
  std::unordered_set<std::string> People;  // folded emails
  std::unordered_set<std::string> SubIds;
};

std::vector<std::string> listOf(const std::unordered_set<std::string>& set) {
  return {set.begin(), set.end()};
}

Result<void> accept(Entry& entry, Names& names) {
  Client& client = entry.Payload.Client;
  client.Email = Trim(client.Email);
  if (client.Email.empty()) return Fail("client email is required");
  TRY(ValidateClientFields(client));
  if (entry.Payload.InboundIds.empty()) return Fail("at least one inbound is required");
  NormalizeClientTrafficReset(client);
  client.ClientHostRuleIds = NormalizeClientHostRuleIds(client.ClientHostRuleIds);
  if (client.SubID.empty()) client.SubID = NewUuid();
  if (names.People.contains(FoldedEmail(client.Email))) return Fail("email already in use: {}", client.Email);
  if (!names.SubIds.insert(client.SubID).second) return Fail("subId already in use: {}", client.SubID);
  names.People.insert(FoldedEmail(client.Email));
  return {};
}

// An email that exists with the same subscription id stands for the same client.
Result<void> compare(Entry& entry, const store::ClientNames& names) {
  Client& client = entry.Payload.Client;
  if (const ClientRecord* holder = names.HolderOf(client.Email)) {
    if (holder->Email != client.Email || holder->SubID != client.SubID)
      return Fail("email already in use: {}", client.Email);
    KeepCredentials(client, *holder);
    entry.IsReused = true;
  }
  if (names.IsSubIdOfOthers(client.SubID, client.Email))
    return Fail("subId already in use: {}", client.SubID);
  return {};
}

Ids inboundsOf(const std::vector<Entry>& entries) {
  std::set<std::int64_t> ids;
  for (const Entry& entry : entries)
    if (entry.Reason.empty()) ids.insert(entry.Payload.InboundIds.begin(), entry.Payload.InboundIds.end());
  return {ids.begin(), ids.end()};
}

void join(InboundClients& inbounds, std::vector<Entry>& entries, int atOnce) {
  const Ids ids = inboundsOf(entries);
  std::map<std::int64_t, std::vector<Entry*>> joining;
  for (Entry& entry : entries)
    if (entry.Reason.empty())
      for (const std::int64_t id : entry.Payload.InboundIds) joining[id].push_back(&entry);
  const auto answers = OnInbounds(
      ids,
      [&](std::int64_t id) -> Result<void> {
        std::vector<Client> clients;
        for (const Entry* entry : joining.at(id)) clients.push_back(entry->Payload.Client);
        TRY(inbounds.AddInboundClient(id, clients));
        return {};
      },
      atOnce);
  for (std::size_t i = 0; i < ids.size(); ++i)
    if (!answers[i])
      for (Entry* entry : joining.at(ids[i]))
        if (entry->Reason.empty()) entry->Reason = answers[i].error().Text;
}

std::vector<store::DeviceLimit> deviceLimits(const std::vector<Entry>& entries) {
  std::vector<store::DeviceLimit> limits;
  for (const Entry& entry : entries)
    if (entry.Reason.empty()) limits.push_back({entry.Payload.Client.Email, entry.Payload.LimitHwid});
  return limits;
}

}  // namespace

Result<BulkCreateResult> BulkClients::BulkCreate(std::vector<ClientCreatePayload> payloads,
                                                 std::vector<std::size_t>* created) {
  std::vector<Entry> entries;
  for (ClientCreatePayload& payload : payloads) entries.push_back({.Payload = std::move(payload)});
  const auto onEach = [&](const auto& step) {
    for (Entry& entry : entries)
      if (entry.Reason.empty())
        if (const Result<void> done = step(entry); !done) entry.Reason = done.error().Text;
  };
  Names wanted;
  onEach([&](Entry& entry) { return accept(entry, wanted); });
  const auto names = TRY(store::ClientNames::Find(database_, listOf(wanted.People), listOf(wanted.SubIds)));
  onEach([&](Entry& entry) { return compare(entry, names); });
  Targets targets = TRY(Targets::Find(database_, inboundsOf(entries)));
  onEach([&](Entry& entry) -> Result<void> {
    for (const std::int64_t id : entry.Payload.InboundIds) TRY(targets.Prepare(id, entry.Payload.Client));
    return {};
  });

  join(inbounds_, entries, targets.AtOnce());
  const auto limited = writer_.Run(
      [&](store::Write& write) { return store::SetClientLimitHwids(write, deviceLimits(entries)); });
  onEach([&](const Entry&) { return limited; });

  BulkCreateResult result;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const Entry& entry = entries[i];
    const std::string& email = entry.Payload.Client.Email;
    if (!entry.Reason.empty())
      result.Skipped.push_back({email.empty() ? "(missing email)" : email, entry.Reason});
    else ++result.Created;
    if (created && entry.Reason.empty() && !entry.IsReused) created->push_back(i);
  }
  return result;
}

}  // namespace changes
