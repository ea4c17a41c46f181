// Keeps the directory of clients and their attachments in step with the settings of inbounds.
//
// Every write that changes the clients of an inbound calls one of the two, after the settings are committed
// and in the same write. Client rows are created and changed here but never deleted.
#pragma once

#include "model/clients/record.h"
#include "store/directory/tombstones.h"
#include "store/writer.h"

namespace store {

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
