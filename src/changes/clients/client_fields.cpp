/*
 * Changes one value of a client in the entries that its inbounds keep for it, with the client
 * identified by email. The setters hand a small function that alters the Client to
 * applyClientFieldByEmail, which runs it on the client's inbounds as one joint change. Expiry and
 * quota go through applyLimitByEmail, which compares depletion before and after and may switch the
 * client back on. Toggling, switching and changing limits read first and write afterwards, so they
 * take the client's turn at the start and pass it along.
 */
#include "changes/clients/directory.h"
#include "changes/clients/fanout.h"
#include "store/directory/entries.h"
#include "store/directory/rows.h"
#include "store/traffic/limits.h"

namespace changes {
namespace {

Result<std::vector<std::int64_t>> inboundsOfClient(db::Handle& handle, const std::string& email) {
  // A successful result has at least one id: the list if the first lookup finds any, else the
  // single inbound of the second lookup.
  auto ids = TRY(store::GetInboundIdsForEmail(handle, email));
  if (!ids.empty()) return ids;
  const auto found = TRY(store::GetClientInboundByEmail(handle, email));
  if (!found.Inbound) return Fail("Inbound Not Found For Email: {}\n", email);
  return std::vector{found.Inbound->Id};
}

}  // namespace

Result<void> Directory::applyClientFieldByEmail(const std::string& email, const FieldChange& change) {
  // The temporary turn lives until the call has returned, so the lock covers the whole change.
  return applyClientFieldByEmail(locks_.LockClients({email}), email, change);
}

Result<void> Directory::applyClientFieldByEmail(const ClientLocks::Turn&, const std::string& email,
                                                const FieldChange& change) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    // Edits of several inbounds can run in parallel, hence the atomic.
    std::atomic<bool> isKnown = false;
    const auto next = [&](std::int64_t, Client client) {
      isKnown = true;
      change(client);
      return client;
    };
    const auto update = TRY(inbounds_.Updating(email, next));
    // An inbound without the client is forgiven here, so finish has to make sure that at least one
    // had it.
    const auto edit = [&](ClientsEdit& inbound) { return Forgiving(UnknownClient, update(inbound)); };
    const auto finish = [&](store::Write&) -> Result<void> {
      if (!isKnown) return Fail("Client Not Found For Email: {}\n", email);
      return {};
    };
    return NoneRefused(TRY(inbounds_.ChangeTogether(TRY(inboundsOfClient(database_, email)), edit, finish)));
  });
}

// Changes a limit, and enables the client if it had reached its limits and no longer has.
Result<void> Directory::applyLimitByEmail(const std::string& email, const FieldChange& change) {
  const auto turn = locks_.LockClients({email});
  const auto isDepleted = [&]() -> Result<bool> {
    return !TRY(store::DepletedEmails(database_, {email}, clock_())).empty();
  };
  const bool wasDepleted = TRY(isDepleted());
  TRY(applyClientFieldByEmail(turn, email, change));
  // Example: a client who has used 12 GiB of 10 is off; a quota of 20 ends the depletion, and he
  // is enabled. One who was off without being depleted stays off.
  if (!wasDepleted || TRY(isDepleted()) || TRY(CheckIsEnabledByEmail(email))) return {};
  return applyClientFieldByEmail(turn, email, [](Client& client) { client.Enable = true; });
}

Result<bool> Directory::CheckIsEnabledByEmail(const std::string& email) {
  const auto found = TRY(store::GetClientInboundByEmail(database_, email));
  if (!found.Inbound) return Fail("Inbound Not Found For Email: {}\n", email);
  const auto settings = TRY(SettingsDocument::Parse(found.Inbound->Settings.Text));
  const json::object* client = settings.FindClient(email);
  // A client missing from the settings counts as disabled, not as an error.
  return client && IsEnabled(*client);
}

Result<bool> Directory::ToggleClientEnableByEmail(const std::string& email) {
  const auto turn = locks_.LockClients({email});
  // Read under the turn, so that two toggles at once can't both start from the same state.
  const bool enable = !TRY(CheckIsEnabledByEmail(email));
  TRY(applyClientFieldByEmail(turn, email, [&](Client& client) { client.Enable = enable; }));
  return enable;
}

Result<bool> Directory::SetClientEnableByEmail(const std::string& email, bool enable) {
  const auto turn = locks_.LockClients({email});
  // False means that nothing had to be written, not that the call failed.
  if (TRY(CheckIsEnabledByEmail(email)) == enable) return false;
  TRY(applyClientFieldByEmail(turn, email, [&](Client& client) { client.Enable = enable; }));
  return true;
}

Result<void> Directory::SetClientIpLimitByEmail(const std::string& email, std::int64_t limit) {
  return applyClientFieldByEmail(email, [&](Client& client) { client.LimitIP = limit; });
}

Result<void> Directory::SetClientExpiryTimeByEmail(const std::string& email, UnixMs expiry) {
  return applyLimitByEmail(email, [&](Client& client) { client.ExpiryTime = expiry; });
}

Result<void> Directory::SetClientQuotaByEmail(const std::string& email, std::int64_t gigabytes) {
  if (gigabytes < 0) return Fail("totalGB must be >= 0\n");
  std::int64_t bytes = 0;
  // 5 becomes 5368709120 bytes. The largest number that fits is 8589934591; one more overflows the
  // signed 64 bits.
  if (__builtin_mul_overflow(gigabytes, std::int64_t{1} << 30, &bytes)) return Fail("totalGB is too large\n");
  return applyLimitByEmail(email, [&](Client& client) { client.TotalGB = bytes; });
}

Result<void> Directory::SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId) {
  const auto found = TRY(store::GetClientInboundByTrafficID(database_, trafficId));
  if (!found.Inbound || !found.Traffic) return Fail("Inbound Not Found For Traffic ID: {}\n", trafficId);
  return applyClientFieldByEmail(found.Traffic->Email, [&](Client& client) { client.TgID = tgId; });
}

}  // namespace changes
