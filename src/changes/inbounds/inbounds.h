// Inbounds are created, changed, switched and deleted here, with all that hangs on them:
//
//   checks -> one write: the inbound, its clients, traffic rows and hosts -> the servers
//
// A failure leaves every table as it was, and its text is what the operator reads. Behind the write nothing
// fails any more: a node fetches what it was not told, and what the core didn't take makes the hook ask for
// its restart.
//
// Any thread may use it, but none that holds the lock of an inbound or is inside a write.
#pragma once

#include "changes/hooks.h"
#include "changes/inbound_locks.h"
#include "changes/inbounds/draft.h"
#include "core/template/template.h"
#include "model/inbounds/inbound.h"
#include "runtime/runtime.h"
#include "store/directory/sync.h"
#include "store/inbounds/ports.h"
#include "store/inbounds/tags.h"

namespace changes {

struct BulkDelInboundReport {
  std::int64_t Id = 0;
  std::string Reason;

  static std::span<const Field> Fields();
};
struct BulkDelInboundResult {
  std::int64_t Deleted = 0;
  std::vector<BulkDelInboundReport> Skipped;

  static std::span<const Field> Fields();
};

class Inbounds {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    const store::Settings& Settings;
    store::ClientTables& Tables;
    core::Template& Template;  // its routing rules follow the tags
    runtime::Router& Router;
    InboundLocks& Locks;
  };
  Inbounds(Sources sources, Hooks hooks, Clock clock)
      : sources_(sources), hooks_(std::move(hooks)), clock_(std::move(clock)) {}

  // Answer the inbound as it is stored. A new one may bring traffic rows of its clients along. A change never
  // moves an inbound to another panel, and leaves its clients and whether it is on to the calls for those,
  // unless a master sends it.
  Result<Inbound> AddInbound(Inbound inbound, Sender sender);
  Result<Inbound> UpdateInbound(Inbound inbound, Sender sender);

  // Its clients stay in the directory. Deleting one that is not there clears what it may have left.
  Result<void> DelInbound(std::int64_t id);
  BulkDelInboundResult DelInbounds(const std::vector<std::int64_t>& ids);

  Result<void> SetInboundEnable(std::int64_t id, bool enable);
  Result<void> SetInboundSubSortIndex(std::int64_t id, std::int64_t index);

  // Of the inbound alone, not of its clients. Its node does the same.
  Result<void> ResetInboundTraffic(std::int64_t id);
  Result<void> ResetAllTraffics();

  // Where the inbound hands connections that are not its own, in place of what was there.
  Result<void> SetFallbacks(std::int64_t id, std::vector<InboundFallback> fallbacks);

 private:
  // What the settings tell, read before a write begins.
  struct Surroundings {
    std::int64_t WebPort = 0;
    store::BuiltInPorts Ports;
    store::ReservedTags Tags;
  };
  Result<Surroundings> readSurroundings() const;

  Result<void> insert(store::Write& write, Draft& draft, std::vector<Client> clients,
                      const Surroundings& surroundings);
  Result<void> start(std::int64_t id);

  Result<void> replace(store::Write& write, const Inbound& old, const SettingsDocument& oldSettings,
                       Draft& draft, const Surroundings& surroundings);
  void applyUpdate(const Inbound& old, const Inbound& inbound);
  void renameTag(const std::string& from, const std::string& to);

  using NodeAction = std::function<void()>;  // to run once the inbound is gone
  Result<NodeAction> remove(std::int64_t id);
  void stop(const Inbound& inbound, runtime::Runtime* target);
  void forgetTag(const std::string& tag);

  static constexpr int nodesAtOnce = 32;

  const Sources sources_;
  const Hooks hooks_;
  const Clock clock_;
};

}  // namespace changes
