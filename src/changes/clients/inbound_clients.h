// The one road of every change of an inbound's clients:
//
//   the inbound's lock -> its settings, parsed once -> the edit -> one write -> the servers
//
// An edit changes the parsed settings and names the clients concerned. All else follows from that:
//
//   TRY(clients.Change(inboundId, [&](ClientsEdit& edit) -> Result<void> {
//     edit.Settings.RemoveClients([&](const json::object& client) { return EmailOf(client) == email; });
//     edit.Clients.push_back({.Before = email, .WasEnabled = true});
//     return {};
//   }));
//
// An edit that leaves the settings as they are ends the change without a write. A failure before the commit
// leaves every table as it was. Behind it nothing fails any more: a node that was not reached fetches the
// inbound later, and what the core didn't take makes the hook ask for its restart.
//
// Any thread may use it, but none that holds the lock of an inbound or is inside a write.
#pragma once

#include "changes/hooks.h"
#include "changes/inbound_locks.h"
#include "runtime/runtime.h"
#include "store/directory/sync.h"
#include "store/panel/settings.h"

namespace changes {

// A client before and after the change.
struct ClientSwap {
  std::string Before;  // its email, "" for a client that joins
  bool WasEnabled = false;
  std::optional<Client> After;  // absent for a client that leaves
};

// How the servers take the change.
enum class Applied {
  ClientByClient,
  NotByTheCore,  // which doesn't know of limits
  ByRestart,
};

struct ClientsEdit {
  const ::Inbound& Inbound;  // all but its settings
  SettingsDocument& Settings;

  std::vector<ClientSwap> Clients = {};

  // Runs first in the write: other rows that change with the clients, and checks of what other inbounds may
  // have changed since the edit looked.
  std::function<Result<void>(store::Write&)> Rows = {};

  changes::Applied Applied = Applied::ClientByClient;
  bool CutsConnections = true;  // of clients that the core drops, where the operator wants that
  bool DeletesClients = false;  // a node deletes clients that leave, and not only from this inbound
};

inline constexpr ErrorKind UnknownClient;  // the inbound has no such client

// Whether a client of the settings may connect. One that doesn't say may not.
bool IsEnabled(const json::object& client);

class InboundClients {
 public:
  InboundClients(db::Database& database, store::Writer& writer, const store::Settings& settings,
                 store::ClientTables& tables, runtime::Router& router, InboundLocks& locks, Hooks hooks,
                 Clock clock);

  using Edit = std::function<Result<void>(ClientsEdit&)>;
  Result<void> Change(std::int64_t inboundId, const Edit& edit);

  // Adds clients that are complete but for keys and addresses of tunnels. Those that the inbound has already
  // are passed over, unless their emails are somebody else's. The answer has the emails of the others.
  using Emails = std::vector<std::string>;
  Result<Emails> AddInboundClient(std::int64_t inboundId, const std::vector<Client>& clients);

  // Puts another form of a client in the place of the stored one, which the call gets. Keys and addresses
  // that the new form lacks stay, so does what nobody here knows.
  using NextForm = std::function<Result<Client>(const Client& stored)>;
  Result<void> UpdateInboundClient(std::int64_t inboundId, const std::string& email, const NextForm& next);

  // Takes clients out; those that the inbound doesn't have are passed over. Their traffic goes with them
  // unless it is kept or another inbound has them too.
  struct Removal {
    bool KeepsTraffic = false;
    bool CutsConnections = false;
    bool DeletesClients = false;
  };
  Result<void> DelInboundClients(std::int64_t inboundId, const Emails& emails, Removal removal);

  // Tells this panel's servers again of a client that they had dropped although its settings let it in.
  void Readmit(std::int64_t inboundId, const std::string& email);

 private:
  Result<void> commit(store::Write& write, Inbound& inbound, const ClientsEdit& change);
  void apply(const runtime::PushPlan& plan, const Inbound& inbound, const ClientsEdit& change);
  void tellCore(runtime::Runtime* core, const Inbound& inbound, const ClientsEdit& change);
  bool restartsOnClientDisable() const;

  Result<Emails> addClients(std::int64_t inboundId, std::vector<Client> clients);
  static Result<void> checkForwardedPorts(store::Write& write, const Inbound& inbound, std::int64_t webPort,
                                          const std::vector<Client>& clients);

  db::Database& database_;
  store::Writer& writer_;
  const store::Settings& settings_;
  store::ClientTables& tables_;
  runtime::Router& router_;
  InboundLocks& locks_;
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
