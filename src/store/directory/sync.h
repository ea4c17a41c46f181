// Keeps the directory and the attachments in step with the entries in the settings of inbounds, and refuses
// entries whose identities collide.
//
// A write that changes the entries of an inbound first stores its settings and then calls SyncInbound or
// ApplyInboundClientDelta, unless the directory has the new values already, as after a change of a group.
// Directory rows are created and updated here, but never deleted.
#pragma once

#include "model/clients/record.h"
#include "model/inbounds/document.h"
#include "store/directory/tombstones.h"
#include "store/writer.h"

namespace store {

class ClientTables {
 public:
  // When a write that creates a client commits, the client's tombstone is withdrawn. `tombstones` must
  // outlive this object.
  explicit ClientTables(ClientTombstones& tombstones) : tombstones_(tombstones) {}

  // Upserts a directory row and an attachment for every entry, and detaches all other clients from the
  // inbound. Fails with db::NotFound if there is no such inbound.
  Result<void> SyncInbound(Write& write, std::int64_t inboundId, const SettingsDocument& settings);

  // The emails of the entries that a change touched, as the settings spell them.
  struct Delta {
    std::vector<std::string> Changed;  // or added
    std::vector<std::string> Removed;
  };

  // Like SyncInbound, but reads and writes only the rows of the clients in `delta`.
  Result<void> ApplyInboundClientDelta(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                                       const Delta& delta);

  // Has the tombstones of these new clients withdrawn when the write commits.
  void NoteCreated(Write& write, std::vector<std::string> emails);

 private:
  Result<void> sync(Write& write, std::int64_t inboundId, const SettingsDocument& settings,
                    std::vector<Client> clients, std::optional<std::vector<std::string>> removed);

  ClientTombstones& tombstones_;
};

}  // namespace store
