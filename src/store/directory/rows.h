// The directory: one row for each client, which is attached to any number of inbounds.
//
// A lookup of a single row fails with db::NotFound if it doesn't exist; lists and maps omit what doesn't
// exist. Emails are compared exactly unless a comment says otherwise.
#pragma once

#include <unordered_map>

#include "model/clients/payload.h"
#include "store/writer.h"

namespace store {

Result<ClientRecord> GetRecordByEmail(db::Handle& handle, const std::string& email);
Result<ClientRecord> GetRecordByID(db::Handle& handle, std::int64_t id);

// Returns the clients ordered by id. Fails if `subId` is empty.
Result<std::vector<ClientRecord>> GetRecordsBySubID(db::Handle& handle, const std::string& subId);

// Returns the clients of a Telegram user, ordered by id. Fails unless `tgId` is positive.
Result<std::vector<ClientRecord>> GetRecordsByTgID(db::Handle& handle, std::int64_t tgId);

// Returns the clients who have any of these Telegram accounts.
Result<std::vector<ClientRecord>> GetRecordsOfAccounts(db::Handle& handle,
                                                       const std::vector<std::int64_t>& tgIds);

Result<std::unordered_map<std::string, ClientRecord>> ClientRecordsByEmail(
    db::Handle& handle, const std::vector<std::string>& emails);

// Returns the emails of the clients by their ids.
Result<std::unordered_map<std::int64_t, std::string>> ClientEmailsByID(db::Handle& handle,
                                                                       const std::vector<std::int64_t>& ids);

// Whether the directory has any row.
Result<bool> HasClientRecords(db::Handle& handle);

// Adds a client that is attached to no inbound. Fails with db::UniqueViolation if its email is taken.
Result<void> InsertClientRecord(Write& write, const ClientRecord& record);

// Overwrites every column of the row with the record's id. The client's entries are left alone.
Result<void> SaveClientRecord(Write& write, const ClientRecord& record);

// Deletes the devices of those of the subscription ids that no client has any more. Call it after the rows
// have changed, or whoever gets such an id next would find his places taken.
Result<void> DeleteLostDevices(Write& write, const std::vector<std::string>& subIds);

// Overwrites those values of the row with the client's email that his entries may lack: an entry without them
// doesn't clear them (store/directory/sync.h). An absent list of hosts keeps the stored one.
Result<void> StoreEmptiedValues(Write& write, const Client& client);

// Returns the ids of the inbounds that the client is attached to, ascending.
Result<std::vector<std::int64_t>> GetInboundIdsForRecord(db::Handle& handle, std::int64_t clientId);

// Like GetInboundIdsForRecord for many clients, by client id. Omits clients without attachments.
Result<std::unordered_map<std::int64_t, std::vector<std::int64_t>>> GetInboundIdsForRecords(
    db::Handle& handle, const std::vector<std::int64_t>& clientIds);

// Returns the emails of the clients that are attached to the inbound, ordered by client id.
Result<std::vector<std::string>> AttachedEmails(db::Handle& handle, std::int64_t inboundId);

// Returns the ids of the inbounds that have an entry with the email, ascending. Searches the settings of all
// inbounds, so use it only for a client that has no directory row.
Result<std::vector<std::int64_t>> FindInboundIdsByClientEmail(db::Handle& handle, const std::string& email);

// Returns the client's flow on the first inbound, by id, where it has one, or "".
Result<std::string> EffectiveFlow(db::Handle& handle, std::int64_t clientId);

// Like EffectiveFlow for many clients, by email. Omits clients without a flow.
Result<std::unordered_map<std::string, std::string>> EffectiveFlowsByEmails(
    db::Handle& handle, const std::vector<std::string>& emails);

// Returns the client's comma-separated tunnel addresses on those of the inbounds that are WireGuard or
// AmneziaWG, by inbound id. Ignores the case of the email.
Result<std::map<std::int64_t, std::string>> TunnelAllowedIPsByInbound(
    db::Handle& handle, const std::string& email, const std::vector<std::int64_t>& inboundIds);

}  // namespace store
