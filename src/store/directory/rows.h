// The directory of clients: one row for each, attached to any number of inbounds.
//
// A single row that isn't there is db::NotFound; lists are empty then. All emails are compared exactly.
#pragma once

#include <unordered_map>

#include "model/clients/payload.h"
#include "store/writer.h"

namespace store {

Result<ClientRecord> GetRecordByEmail(db::Handle& handle, const std::string& email);
Result<ClientRecord> GetRecordByID(db::Handle& handle, std::int64_t id);
Result<std::vector<ClientRecord>> GetRecordsBySubID(db::Handle& handle, const std::string& subId);
Result<std::vector<ClientRecord>> GetRecordsByTgID(db::Handle& handle, std::int64_t tgId);
Result<std::unordered_map<std::string, ClientRecord>> ClientRecordsByEmail(
    db::Handle& handle, const std::vector<std::string>& emails);

// Whether the directory has any row.
Result<bool> HasClientRecords(db::Handle& handle);

// Adds a client that is attached to no inbound. Fails with db::UniqueViolation if its email is taken.
Result<void> InsertClientRecord(Write& write, const ClientRecord& record);

// Overwrites every column of the row with the record's id. The client's entries are left alone.
Result<void> SaveClientRecord(Write& write, const ClientRecord& record);

// The ids of the inbounds that a client is attached to, ascending.
Result<std::vector<std::int64_t>> GetInboundIdsForRecord(db::Handle& handle, std::int64_t clientId);
Result<std::vector<std::int64_t>> GetInboundIdsForEmail(db::Handle& handle, const std::string& email);
// The same of many at once, by client id.
Result<std::unordered_map<std::int64_t, std::vector<std::int64_t>>> GetInboundIdsForRecords(
    db::Handle& handle, const std::vector<std::int64_t>& clientIds);

// The Shadowsocks 2022 inbounds of a client, where it has a key in place of its password.
Result<std::vector<std::int64_t>> InboundsWithOwnKey(db::Handle& handle, std::int64_t clientId);

// The emails of the clients that are attached to an inbound.
Result<std::vector<std::string>> AttachedEmails(db::Handle& handle, std::int64_t inboundId);

// Inbounds whose settings name the client, for one that has no row.
Result<std::vector<std::int64_t>> FindInboundIdsByClientEmail(db::Handle& handle, const std::string& email);

// The flow of a client: the one that it has on its first inbound with any.
Result<std::string> EffectiveFlow(db::Handle& handle, std::int64_t clientId);
Result<std::unordered_map<std::string, std::string>> EffectiveFlowsByEmails(
    db::Handle& handle, const std::vector<std::string>& emails);

// The tunnel addresses that a client has on WireGuard and AmneziaWG inbounds, joined with commas.
Result<std::map<std::int64_t, std::string>> TunnelAllowedIPsByInbound(
    db::Handle& handle, const std::string& email, const std::vector<std::int64_t>& inboundIds);

}  // namespace store
