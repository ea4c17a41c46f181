// Keeps the directory and the attachments in step with the entries in the settings of inbounds, and refuses
// entries whose identities collide.
//
// Every write that changes the entries of an inbound first stores the settings (store/directory/commit.h) and
// then calls SyncInbound or ApplyInboundClientDelta. Directory rows are created and updated here, but never
// deleted.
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

// Merges the record made from an entry into the client's stored row. Limits and state are always copied;
// credentials, group and reset policy only if `incoming` has them.
void ApplyClientRecordMerge(ClientRecord& stored, const ClientRecord& incoming);

// Checks the identities that the protocol requires: TUIC entries need valid, distinct UUIDs, and MASQUE
// emails must not contain a colon. `changed` holds the entries of `settings` that are about to be stored.
Result<void> ValidateProtocolClients(std::string_view protocol, const SettingsDocument& settings,
                                     const std::vector<Client>& changed);

// Fails if two clients of a TUIC inbound have the same UUID in the directory. A client has one UUID for all
// its inbounds, so this checks the given inbound and every TUIC inbound of the clients in `emails`.
Result<void> CheckTuicIdentities(db::Handle& handle, std::int64_t inboundId,
                                 const std::vector<std::string>& emails);

}  // namespace store
