// The sequence that every change of an inbound's clients goes through:
//
//   the inbound's lock -> its settings, parsed once -> the edit -> one write -> the servers
//
// An edit changes the parsed settings and lists the affected clients. The directory, the attachments and the
// servers are updated from that:
//
//   TRY(clients.Change(inboundId, [&](ClientsEdit& edit) -> Result<void> {
//     edit.Settings.RemoveClients([&](const json::object& client) { return EmailOf(client) == email; });
//     edit.Clients.push_back({.Before = email, .WasEnabled = true});
//     return {};
//   }));
//
// If the edit leaves the settings unchanged, nothing is written. A failure before the commit leaves every
// table as it was. After the commit no error is returned: a node that was not reached stays dirty and is
// synchronized later, and what the core can't take live is owed to it. Notifying the pages is left to
// the caller.
//
// Thread-safe. Must not be called with an inbound's lock held or inside a write. The caller holds the locks
// of the clients (changes/client_locks.h).
#pragma once

#include <map>

#include "changes/clients/inbound_ids.h"
#include "changes/hooks.h"
#include "changes/inbound_locks.h"
#include "model/protocols/readable.h"
#include "runtime/runtime.h"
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

// How the change is applied to the running core.
enum class Applied {
  ClientByClient,
  NotByTheCore,  // nothing that the core knows of changed, such as a limit
  ByRestart,
};

struct ClientsEdit {
  const ::Inbound& Inbound;  // its settings text has been moved into Settings
  SettingsDocument& Settings;

  std::vector<ClientSwap> Clients = {};

  // Clients who had their identity in common with another before the edit.
  std::unordered_set<std::string> Namesakes = EmailsOfNamesakes(Inbound.Protocol, Settings);

  // Optional. Runs first in the write: updates other rows that change with the clients, and repeats checks
  // that a concurrent change of another inbound may have invalidated.
  std::function<Result<void>(store::Write&)> Rows = {};

  changes::Applied Applied = Applied::ClientByClient;

  // Whether a node deletes the removed clients entirely, and not only from this inbound.
  bool DeletesClients = false;
};

inline constexpr ErrorKind UnknownClient;  // the inbound has no such client

// Returns whether an entry is enabled. An entry without "enable" is not.
bool IsEnabled(const json::object& client);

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

  using Edit = std::function<Result<void>(ClientsEdit&)>;

  // Calls `edit` under the inbound's lock, then commits and applies the change. Fails with db::NotFound if
  // there is no such inbound.
  Result<void> Change(std::int64_t inboundId, const Edit& edit);

  using Refusals = std::map<std::int64_t, Error>;  // by inbound id

  // Brings what an operation has planned up to date with what the charge has done since. Returns whether that
  // changed the plan.
  using Replan = std::function<Result<bool>(db::Handle&)>;

  // Like Change, for several inbounds at once: their edits, in this order, and then `finish` are one write.
  // If any inbound fails, nothing changes and the result lists why. Skips inbounds that don't exist.
  //
  // `edit` runs for several inbounds in parallel, and again inside the write for an inbound whose settings
  // have changed meanwhile. So it must be repeatable, and must not use the database. `replan` runs first in
  // the write; if it changes the plan, all edits run again.
  Result<Refusals> ChangeTogether(const InboundIds& inboundIds, const Edit& edit,
                                  const store::Writer::Work& finish, const Replan& replan = {});

  using Emails = std::vector<std::string>;

  // Where the expiry and the enabled state of added clients come from.
  enum class Limits {
    AsGiven,
    AsInDirectory,  // at the time of the write, for those that it has: the charge may have changed them
  };

  // Adds clients and returns the emails of those added. They must have their credentials; only tunnel keys
  // and addresses are generated here. A client that the inbound already has is skipped. Fails if an email
  // belongs to a client with another subscription id.
  Result<Emails> AddInboundClient(std::int64_t inboundId, const std::vector<Client>& clients,
                                  Limits limits = Limits::AsGiven);

  using NextForm = std::function<Result<Client>(const Client& stored)>;

  // Replaces a client's entry with what `next` returns for the stored one. Tunnel keys and addresses that the
  // new value lacks are kept, as are unknown JSON fields. Fails with UnknownClient if the inbound has no such
  // entry.
  Result<void> UpdateInboundClient(std::int64_t inboundId, const std::string& email, const NextForm& next);

  // Returns the edit that UpdateInboundClient makes, for ChangeTogether. `next` also gets the inbound's id.
  Result<Edit> Updating(std::string email,
                        std::function<Result<Client>(std::int64_t, const Client&)> next) const;

  // Options of DelInboundClients. ClientsEdit explains DeletesClients.
  struct Removal {
    bool KeepsTraffic = false;
    bool DeletesClients = false;
  };

  // Removes clients from the inbound, skipping those that it doesn't have. Their traffic rows are deleted
  // too, unless KeepsTraffic is set or another inbound has the client.
  Result<void> DelInboundClients(std::int64_t inboundId, const Emails& emails, Removal removal);

  // Adds a client whose entry is enabled back to this panel's servers, which had dropped it for its limits.
  // Does nothing for a node's inbound. After a failure the core catches up later.
  void Readmit(std::int64_t inboundId, const std::string& email);

 private:
  Result<void> commit(store::Write& write, Inbound& inbound, ClientsEdit& change);
  Result<void> syncRows(store::Write& write, const ClientsEdit& change);
  void apply(const runtime::PushPlan& plan, const Inbound& inbound, const ClientsEdit& change);
  void tellCore(runtime::Runtime* core, const Inbound& inbound, const ClientsEdit& change);

  Result<Emails> addClients(std::int64_t inboundId, std::vector<Client> clients, Limits limits);
  Result<store::BuiltInPorts> builtInPorts() const;
  static Result<void> checkForwardedPorts(store::Write& write, const Inbound& inbound,
                                          const store::BuiltInPorts& ports,
                                          const std::vector<Client>& clients);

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

}  // namespace changes
