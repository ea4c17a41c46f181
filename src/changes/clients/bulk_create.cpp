#include <map>
#include <unordered_set>

#include "changes/clients/admission.h"
#include "changes/clients/bulk.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "model/emails.h"
#include "store/clients/devices.h"

namespace changes {
namespace {

// A payload and its outcome so far.
struct Entry {
  ClientCreatePayload Payload;
  std::size_t Place = 0;  // index in the request
  bool IsReused = false;  // the client exists already
  std::optional<Error> Failure;  // the first error, if any
};

// Within one request, the first client to use an email or a subscription id gets it.
class FirstComers {
 public:
  Result<void> Admit(const Client& client) {
    if (people_.contains(FoldedEmail(client.Email))) return EmailInUse(client);
    if (!subIds_.insert(client.SubID).second) return SubIdInUse(client);
    people_.insert(FoldedEmail(client.Email));
    return {};
  }

 private:
  std::unordered_set<std::string> people_;
  std::unordered_set<std::string> subIds_;
};

// Runs the validation that needs no database.
std::vector<Entry> accept(std::vector<ClientCreatePayload> payloads, UnixMs now,
                          std::vector<SkippedClient>& refused) {
  FirstComers firstComers;
  const auto check = [&](ClientCreatePayload& payload) -> Result<void> {
    TRY(PrepareListedNewcomer(payload.Client, now));
    if (payload.InboundIds.empty()) return Fail("at least one inbound is required");
    payload.InboundIds = EachOnce(payload.InboundIds);
    return firstComers.Admit(payload.Client);
  };
  std::vector<Entry> entries;
  for (std::size_t i = 0; i < payloads.size(); ++i)
    if (const auto checked = check(payloads[i]); checked) entries.push_back({std::move(payloads[i]), i});
    else refused.push_back(Refused(payloads[i].Client, checked.error()));
  return entries;
}

Result<store::ClientNames> findNames(db::Handle& handle, const std::vector<Entry>& entries) {
  std::vector<std::string> emails;
  std::vector<std::string> subIds;
  for (const Entry& entry : entries) {
    emails.push_back(entry.Payload.Client.Email);
    subIds.push_back(entry.Payload.Client.SubID);
  }
  return store::ClientNames::Find(handle, emails, subIds);
}

// Returns the inbounds of the payloads that have not failed, in order of first mention.
InboundIds mentionedInbounds(const std::vector<Entry>& entries) {
  InboundIds ids;
  std::unordered_set<std::int64_t> seen;
  for (const Entry& entry : entries)
    for (const std::int64_t id : entry.Payload.InboundIds)
      if (!entry.Failure && seen.insert(id).second) ids.push_back(id);
  return ids;
}

Result<void> prepareEntry(Entry& entry, const store::ClientNames& names, Targets& targets) {
  entry.IsReused = TRY(CheckNames(names, entry.Payload.Client));
  for (const std::int64_t id : entry.Payload.InboundIds) TRY(targets.Prepare(id, entry.Payload.Client));
  return {};
}

void join(InboundClients& inbounds, std::vector<Entry>& entries, int atOnce) {
  struct Joining {
    std::vector<Entry*> Entries;
    std::unordered_set<std::string> Taken;  // emails
  };
  std::map<std::int64_t, Joining> byInbound;
  for (Entry& entry : entries)
    if (!entry.Failure)
      for (const std::int64_t id : entry.Payload.InboundIds) byInbound[id].Entries.push_back(&entry);

  const auto add = [&](std::int64_t id) -> Result<void> {
    Joining& joining = byInbound.at(id);
    std::vector<Client> clients;
    for (const Entry* entry : joining.Entries) clients.push_back(entry->Payload.Client);
    using enum InboundClients::Limits;
    const bool reusesAny = std::ranges::any_of(joining.Entries, &Entry::IsReused);
    for (std::string& email :
         TRY(inbounds.AddInboundClient(id, clients, reusesAny ? AsGiven : AsInDirectory)))
      joining.Taken.insert(std::move(email));
    return {};
  };
  const InboundIds ids = mentionedInbounds(entries);
  const auto answers = OnInbounds(ids, add, atOnce);

  for (std::size_t i = 0; i < ids.size(); ++i) {
    const Joining& joining = byInbound.at(ids[i]);
    for (Entry* entry : joining.Entries) {
      const Client& client = entry->Payload.Client;
      if (entry->Failure) continue;
      if (!answers[i]) entry->Failure = answers[i].error();
      // The inbound has an entry with this email that the directory did not know.
      else if (!entry->IsReused && !joining.Taken.contains(client.Email))
        entry->Failure = EmailInUse(client).value();
    }
  }
}

// Removes and returns the clients that fail Targets::CheckGiven. Imports skip this, as an exported client may
// have the password of an inbound that it has left.
Result<std::vector<SkippedClient>> dropUnusable(db::Database& database,
                                                std::vector<ClientCreatePayload>& payloads) {
  InboundIds inboundIds;
  for (const ClientCreatePayload& payload : payloads)
    inboundIds.insert(inboundIds.end(), payload.InboundIds.begin(), payload.InboundIds.end());
  Targets targets = TRY(Targets::Find(database, inboundIds));
  std::vector<SkippedClient> dropped;
  std::erase_if(payloads, [&](const ClientCreatePayload& payload) {
    const auto checked = targets.CheckGiven(payload.InboundIds, payload.Client);
    if (!checked) dropped.push_back(Refused(payload.Client, checked.error()));
    return !checked;
  });
  return dropped;
}

void limitDevices(store::Writer& writer, std::vector<Entry>& entries) {
  std::vector<store::DeviceLimit> limits;
  for (const Entry& entry : entries)
    if (!entry.Failure) limits.push_back({entry.Payload.Client.Email, entry.Payload.LimitHwid});
  if (limits.empty()) return;
  const auto limited =
      writer.Run([&](store::Write& write) { return store::SetClientLimitHwids(write, limits); });
  if (limited) return;
  for (Entry& entry : entries)
    if (!entry.Failure) entry.Failure = limited.error();
}

}  // namespace

std::vector<std::string> EmailsOf(const std::vector<ClientCreatePayload>& payloads) {
  std::vector<std::string> emails;
  for (const ClientCreatePayload& payload : payloads) emails.push_back(payload.Client.Email);
  return emails;
}

Result<BulkCreateResult> BulkClients::BulkCreate(std::vector<ClientCreatePayload> payloads) {
  const auto turn = locks_.LockClients(EmailsOf(payloads));
  std::vector<SkippedClient> dropped = TRY(dropUnusable(database_, payloads));
  std::vector<std::size_t> created;
  BulkCreateResult result = TRY(BulkCreate(turn, std::move(payloads), created));
  std::ranges::move(dropped, std::back_inserter(result.Skipped));
  return result;
}

Result<BulkCreateResult> BulkClients::BulkCreate(const ClientLocks::Turn&,
                                                 std::vector<ClientCreatePayload> payloads,
                                                 std::vector<std::size_t>& created) {
  BulkCreateResult result;
  std::vector<Entry> entries = accept(std::move(payloads), clock_(), result.Skipped);
  if (entries.empty()) return result;
  const auto names = TRY(findNames(database_, entries));
  Targets targets = TRY(Targets::Find(database_, mentionedInbounds(entries)));
  for (Entry& entry : entries)
    if (const auto prepared = prepareEntry(entry, names, targets); !prepared)
      entry.Failure = prepared.error();

  join(inbounds_, entries, targets.AtOnce());
  limitDevices(writer_, entries);

  for (const Entry& entry : entries) {
    if (entry.Failure) {
      result.Skipped.push_back(Refused(entry.Payload.Client, *entry.Failure));
      continue;
    }
    ++result.Created;
    if (!entry.IsReused) created.push_back(entry.Place);
  }
  hooks_.NotifyPages(Stale::Clients);
  return result;
}

}  // namespace changes
