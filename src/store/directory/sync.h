// What clients of one inbound must not share.
#pragma once

#include "model/clients/record.h"
#include "model/inbounds/document.h"
#include "store/directory/tombstones.h"
#include "store/writer.h"

namespace store {

// TUIC knows its clients by their UUIDs, MASQUE by names that hold no colon. `changed` are the clients of the
// settings that are about to be stored.
Result<void> ValidateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed);

// A client has one UUID for all inbounds, so a change of one may collide in another: looks at all TUIC
// inbounds of the clients, and at the one that changed.
Result<void> CheckTuicIdentities(db::Handle& handle, std::int64_t inboundId,
                                 const std::vector<std::string>& emails);

// Keeps the directory of clients and their attachments in step with the settings of inbounds.
//
// Every write that changes the clients of an inbound calls one of the two, after the settings are committed
// and in the same write. Client rows are created and changed here but never deleted.
class ClientTables {
 public:
  // A client that is created again loses its tombstone.
  explicit ClientTables(ClientTombstones& tombstones) : tombstones_(tombstones) {}

  // After any change: the settings are the whole truth, clients that are not in them are detached.
  Result<void> SyncInbound(Write& write, std::int64_t inboundId, const SettingsDocument& settings);

  // After a change of few clients, named by their emails as the settings have them.
  struct Delta {
    std::vector<std::string> Changed;  // or added
    std::vector<std::string> Removed;
  };
  Result<void> ApplyInboundClientDelta(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                                       const Delta& delta);

 private:
  Result<void> sync(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                    std::vector<Client> clients, const std::vector<std::string>* removed);

  ClientTombstones& tombstones_;
};

// Takes over into a stored row what a client of the settings says. Empty texts leave credentials alone.
void ApplyClientRecordMerge(ClientRecord& stored, const ClientRecord& incoming);

}  // namespace store
