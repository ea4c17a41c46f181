// Validation of a client before it enters the directory, alone or as part of a list.
#pragma once

#include "changes/clients/bulk.h"
#include "changes/sender.h"
#include "store/directory/names.h"

namespace changes {

// Validates and normalizes the fields of a new or changed client; see ValidateClientFields.
Result<void> CheckAndNormalise(Client& client, const Client& stored = {});

// Calls CheckGivenLimits for a client whom a caller adds. Limits that the panel has stored for him pass.
Result<void> CheckNewcomersLimits(db::Handle& handle, const Client& client);

// Like CheckAndNormalise, for a new client. Also sets its timestamps, and generates a subscription id if it
// has none.
Result<void> PrepareNewcomer(Client& client, UnixMs now);

// Like PrepareNewcomer, but trims the email first. For bulk creation and imports.
Result<void> PrepareListedNewcomer(Client& client, UnixMs now);

// Fails if the email or the subscription id belongs to another client; a master may give several the same id.
// Returns true if the client already exists, with the same email and subscription id; the credentials that
// `client` lacks are then filled in from the stored ones.
Result<bool> CheckNames(const store::ClientNames& names, Client& client, Sender sender);

tl::unexpected<Error> EmailInUse(const Client& client);
tl::unexpected<Error> SubIdInUse(const Client& client);

// Returns the line of a bulk report for a client that was refused.
SkippedClient Refused(const Client& client, const Error& reason);

// Fails with db::NotFound if a master means somebody else by the client's email, as that was given away here.
// It tells when he was created and his subscription id, at least one of which is still his.
Result<void> CheckIsMeant(const ClientRecord& stored, const Client& meant);

}  // namespace changes
