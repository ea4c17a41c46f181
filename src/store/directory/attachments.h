// Queries over attachments: which clients an inbound has, and which emails and tunnel addresses are taken by
// the clients of other inbounds.
#pragma once

#include <unordered_set>

#include "db/database.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/readable.h"
#include "model/protocols/tunnel_addresses.h"
#include "store/writer.h"

namespace store {

// Returns the client with the flow and password that it has on the attachment's inbound.
Client AttachedClient(const ClientRecord& record, const ClientInbound& attachment);

// Returns the inbound's clients from the directory, ordered by id, as AttachedClient does.
Result<std::vector<Client>> ListForInbound(db::Handle& handle, std::int64_t inboundId);

// Returns who has which identity among the inbound's clients. Knows a tunnel client only by the key of the
// first tunnel.
Result<IdentityHolders> IdentityHoldersOf(db::Handle& handle, std::int64_t inboundId,
                                          std::string_view protocol);

// Returns the emails of the clients who have their identity in common with another on any inbound, sorted.
Result<std::vector<std::string>> EmailsOfNamesakes(db::Handle& handle);

// Returns those of the emails that are attached to an inbound other than `inboundId`, case-folded
// (model/emails.h).
Result<std::unordered_set<std::string>> EmailsUsedByOtherInbounds(db::Handle& handle,
                                                                  const std::vector<std::string>& emails,
                                                                  std::int64_t inboundId);

// Fails for the first client whose email, ignoring case, belongs to another client in the directory or in the
// list. Equal emails with the same non-empty subscription id are the same client.
Result<void> CheckEmailsAreFree(db::Handle& handle, const std::vector<Client>& clients);

// Returns the tunnel addresses of the entries of all other WireGuard and AmneziaWG inbounds on these nodes; 0
// is this panel. On another one, an address is free for others. Skips the clients whose case-folded emails
// are in `except`, as they may use one address on several inbounds.
Result<ClaimedAddresses> OtherTunnelAllowedIPs(db::Handle& handle, const std::vector<std::int64_t>& nodeIds,
                                               std::int64_t inboundId,
                                               const std::unordered_set<std::string>& except);

// A SQL condition: the column is one of a list of emails, ignoring case.
//   handle.Query<...>("... WHERE " + FoldedEmailIn(handle, "email"), FoldedEmailList(emails))
// SQLite folds only ASCII letters, so it may miss an email that differs in the case of other letters.
std::string FoldedEmailIn(const db::Handle& handle, const std::string& column);

// Returns the value to bind for FoldedEmailIn.
std::string FoldedEmailList(const std::vector<std::string>& emails);

// Returns the trimmed, non-empty emails of the inbound's entries. Fails with db::NotFound if there is no such
// inbound.
Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId);

}  // namespace store
