#include "store/clients/renames.h"

#include "model/emails.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

Result<bool> hasRow(Write& write, const char* table, const std::string& email) {
  const auto rows = TRY(write.Query<int>(fmt::format("SELECT 1 FROM {} WHERE email = ?", table), email));
  return !rows.empty();
}

}  // namespace

Result<void> RenameClientRows(Write& write, std::int64_t inboundId, const std::string& old,
                              const Client& client) {
  if (!SamePerson(old, client.Email) && TRY(hasRow(write, "client_traffics", client.Email))) {
    TRY(DelUnusedClientStats(write, inboundId, {old}));
    TRY(UpdateClientStat(write, client.Email, client));
  } else {
    TRY(UpdateClientStat(write, old, client));
    TRY(UpdateClientIPs(write, old, client.Email));
  }
  if (old != client.Email && !TRY(hasRow(write, "clients", client.Email)))
    TRY(write.Execute("UPDATE clients SET email = ? WHERE email = ?", client.Email, old));
  return {};
}

}  // namespace store
