// What belongs to this machine rather than to the data, and so may be carried over into an imported database:
// addresses, ports, certificates and the panel's identity.
//
// The imported database is changed outside the writer, while nobody else uses it.
#pragma once

#include <map>

#include "db/handle.h"
#include "model/panel/users.h"

namespace store {

// The stored values by key. Secrets stay encrypted, and keys without a row are absent.
using HostBoundSettings = std::map<std::string, std::string>;

Result<HostBoundSettings> CaptureHostBoundSettings(db::Handle& handle);

// Replaces the imported values with the captured ones. A setting that was absent gets its default, except for
// the certificates and keys of the nodes' mTLS, which stay as imported. So does the address of subscriptions,
// which clients' apps know, if this machine has none of its own.
Result<void> RestoreHostBoundSettings(db::Handle& imported, const HostBoundSettings& settings);

Result<std::vector<User>> CaptureUsers(db::Handle& handle);

// Adds the users if the imported database has none, so that somebody can log in.
Result<void> RestoreUsersIfNone(db::Handle& imported, const std::vector<User>& users);

}  // namespace store
