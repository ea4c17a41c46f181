// The road that operations on clients take:
//
//   read -> plan -> the inbounds' locks -> the edits of their settings -> one write -> the servers
//
// If what was read has changed by then, the operation is planned anew within the write, on what is stored
// there. So the charge and the nodes, which take no locks, undo nothing and are not undone:
//
//   std::string group;
//   const auto turn = clientLocks.LockClients({email});
//   TRY(clients.Change(turn, {
//       .Emails = {email},
//       .Plan = [&](db::Handle&, const store::StoredClients& stored) -> Result<InboundIds> {
//         const ClientRecord* client = stored.Find(email);
//         if (!client) return FailAs(db::NotFound, "record not found");
//         group = "friends of " + client->Group;
//         return stored.InboundsOf(*client);
//       },
//       .Edit = [&](ClientsEdit& edit) { ... },
//   }));
//
// Groups, whole inbounds, the charge and the reports of nodes have writes of their own.
//
// An edit changes the parsed settings and lists the affected clients. The directory, the attachments and the
// servers are updated from that. A failure before the commit leaves every table as it was. After the commit
// no error is returned: a node that was not reached stays dirty and is synchronized later, and what the core
// can't take live is owed to it. Notifying the pages is left to the caller.
//
// Thread-safe. Must not be called with an inbound's lock held or inside a write.
#pragma once

#include <map>

#include "changes/clients/inbound_ids.h"
#include "changes/hooks.h"
#include "changes/locks.h"
#include "model/protocols/readable.h"
#include "runtime/runtime.h"
#include "store/directory/stored_clients.h"
#include "store/directory/sync.h"
#include "store/inbounds/ports.h"
#include "store/panel/settings.h"

namespace changes {

// A client before and after the change.
struct ClientSwap {
  std::string Before;  // the old email; "" for a client that is added
  bool WasEnabled = false;
  std::optional<Client> After;  // nullopt for a client that is removed
};

struct ClientsEdit {
  db::Handle& Handle;  // through which the edit reads; the write, if it runs in one
  const store::BuiltInPorts& Ports;  // that clients of AmneziaWG may not forward
  UnixMs Now;
  const ::Inbound& Inbound;  // its settings text has been moved into Settings
  SettingsDocument& Settings;

  std::vector<ClientSwap> Clients = {};

  // Emails of clients who had the same credential as another before the edit.
  std::unordered_set<std::string> Namesakes = EmailsOfNamesakes(Inbound.Protocol, Settings);

  // Optional. Runs in the write before the settings are stored: updates other rows that change with the
  // clients, and repeats checks that a concurrent change of another inbound may have invalidated.
  std::function<Result<void>(store::Write&)> Rows = {};

  // False if nothing changes that the core knows of, as with a limit.
  bool ConcernsCore = true;

  // Whether a node deletes the removed clients entirely, and not only from this inbound.
  bool DeletesClients = false;
};

// Whether a node gets the change at once. Larger ones are left to the synchronization of the whole inbound.
bool IsPushedOneByOne(const ClientsEdit& edit);

inline constexpr ErrorKind UnknownClient;  // the inbound has no such client

// What an operation depends on has changed so that it must begin again from the start.
inline constexpr ErrorKind Overtaken;

// Returns whether an entry is enabled. An entry without "enable" is not.
bool IsEnabled(const json::object& client);

// What an operation does to clients. Its functions may run several times, so each begins afresh.
struct ClientsOperation {
  std::vector<std::string> Emails = {};  // of the clients that Plan has to see

  // Decides what becomes of the clients, and returns the inbounds that change, each once.
  std::function<Result<InboundIds>(db::Handle&, const store::StoredClients&)> Plan;

  // Changes one of the inbounds as planned. Several run in parallel, except for tunnels, which come last and
  // in turn, so that one sees the addresses that another has given.
  std::function<Result<void>(ClientsEdit&)> Edit;

  // Runs in the write, before the inbounds and new clients are stored.
  store::Writer::Work Begin = [](store::Write&) { return Result<void>(); };

  // Runs at the end of the write.
  store::Writer::Work Finish = [](store::Write&) { return Result<void>(); };
};

class InboundClients {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    store::ClientTables& Tables;
    runtime::Router& Router;
    InboundLocks& Locks;

    // Returns the port of loopback through which the core reaches AmneziaWG outbounds.
    std::function<std::int64_t()> EgressPort;
  };
  InboundClients(const Sources& sources, Hooks hooks, Clock clock);

  using Refusals = std::map<std::int64_t, Error>;  // by inbound id

  // Carries the operation out, while the caller holds the locks of its clients. Skips inbounds that don't
  // exist. If any inbound refuses its edit, nothing changes and the result lists why.
  Result<Refusals> Change(const ClientLocks::Turn&, const ClientsOperation& operation);

 private:
  Result<Refusals> attempt(const ClientsOperation& operation);
  void apply(const runtime::PushPlan& plan, const Inbound& inbound, const ClientsEdit& change);
  void tellCore(runtime::Runtime* core, const Inbound& inbound, const ClientsEdit& change);

  db::Database& database_;
  store::Writer& writer_;
  const store::Settings& settings_;
  store::ClientTables& tables_;
  runtime::Router& router_;
  InboundLocks& locks_;
  const std::function<std::int64_t()> egressPort_;
  const Hooks hooks_;
  const Clock clock_;
};

// Fails with a line for each refusal: "inbound 7: ...".
Result<void> NoneRefused(const InboundClients::Refusals& refusals);

// What operations do in their edits -------------------------------------------------------------------------

// Adds clients, who must have their credentials; only tunnel keys and addresses are generated here. Removes
// from `clients` those that the inbound has already, and gives the others the values that they have there.
// `placed` are clients whom the operation has given addresses on other tunnels. For `returning`, see
// DefaultTunnelClients. Fails if an email belongs to a client with another subscription id. The operation has
// to call store::AddClientStats when it begins.
Result<void> AddClients(ClientsEdit& edit, std::vector<Client>& clients, std::span<const Client> placed = {},
                        const std::unordered_set<std::string>& returning = {});

// Replaces a client's entry with what `next` returns for the stored one. Tunnel keys and addresses that the
// new value lacks are kept, as are unknown JSON fields. The change is dated by its UpdatedAt. Fails with
// UnknownClient if the inbound has no such entry.
Result<void> UpdateClient(ClientsEdit& edit, const std::string& email,
                          const std::function<Result<Client>(const Client& stored)>& next);

// Calls `change` for the entries with one of the emails; it returns whether it has changed the entry. Returns
// the emails that the inbound has.
std::unordered_set<std::string> ChangeEntries(
    ClientsEdit& edit, const std::unordered_set<std::string>& emails,
    const std::function<bool(const std::string& email, json::object& entry)>& change);

// Removes those of the clients that the inbound has.
Result<void> RemoveClients(ClientsEdit& edit, const std::vector<std::string>& emails);

// Fails if a client of an AmneziaWG inbound forwards a port that is in use. Does nothing for other protocols.
Result<void> CheckForwardedPorts(store::Write& write, const ClientsEdit& edit,
                                 std::span<const Client> clients);

}  // namespace changes
