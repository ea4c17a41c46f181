// What a client must pass before the directory takes it, alone or as one of a list.
#pragma once

#include "changes/clients/bulk.h"
#include "store/directory/names.h"

namespace changes {

// For every client that somebody sends, new or changed.
Result<void> CheckAndNormalise(Client& client);

// The same for a new one, which also gets its times and a subscription id where it lacks them.
Result<void> PrepareNewcomer(Client& client, UnixMs now);

// In a list, blanks around an email don't count.
Result<void> PrepareListedNewcomer(Client& client, UnixMs now);

// Refuses names that others have. An email that exists with the same subscription id stands for the same
// client, which keeps the credentials that it doesn't bring along; answers whether that is so.
Result<bool> CheckNames(const store::ClientNames& names, Client& client);

tl::unexpected<Error> EmailInUse(const Client& client);
tl::unexpected<Error> SubIdInUse(const Client& client);

SkippedClient Refused(const Client& client, const Error& reason);

}  // namespace changes
