#include "changes/clients/directory.h"
#include "changes/clients/fanout.h"
#include "store/directory/entries.h"
#include "store/directory/rows.h"

namespace changes {
namespace {

Result<std::vector<std::int64_t>> inboundsOf(db::Handle& handle, const std::string& email) {
  auto ids = TRY(store::GetInboundIdsForEmail(handle, email));
  if (!ids.empty()) return ids;
  const auto found = TRY(store::GetClientInboundByEmail(handle, email));
  if (!found.Inbound) return Fail("Inbound Not Found For Email: {}\n", email);
  return std::vector{found.Inbound->Id};
}

}  // namespace

Result<void> Directory::applyClientFieldByEmail(const std::string& email,
                                                const std::function<void(Client&)>& change) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    std::atomic<bool> isKnown = false;
    TRY(OnAllInbounds(TRY(inboundsOf(database_, email)), [&](std::int64_t id) -> Result<void> {
      const auto updated = inbounds_.UpdateInboundClient(id, email, [&](Client client) {
        change(client);
        return client;
      });
      if (!updated && updated.error().Is(UnknownClient)) return {};
      isKnown = true;
      return updated;
    }));
    if (!isKnown) return Fail("Client Not Found For Email: {}\n", email);
    return {};
  });
}

Result<bool> Directory::CheckIsEnabledByEmail(const std::string& email) {
  const auto found = TRY(store::GetClientInboundByEmail(database_, email));
  if (!found.Inbound) return Fail("Inbound Not Found For Email: {}\n", email);
  const auto settings = TRY(SettingsDocument::Parse(found.Inbound->Settings.Text));
  const json::object* client = settings.FindClient(email);
  return client && IsEnabled(*client);
}

Result<bool> Directory::ToggleClientEnableByEmail(const std::string& email) {
  const bool enable = !TRY(CheckIsEnabledByEmail(email));
  TRY(applyClientFieldByEmail(email, [&](Client& client) { client.Enable = enable; }));
  return enable;
}

Result<bool> Directory::SetClientEnableByEmail(const std::string& email, bool enable) {
  if (TRY(CheckIsEnabledByEmail(email)) == enable) return false;
  TRY(applyClientFieldByEmail(email, [&](Client& client) { client.Enable = enable; }));
  return true;
}

Result<void> Directory::ResetClientIpLimitByEmail(const std::string& email, std::int64_t limit) {
  return applyClientFieldByEmail(email, [&](Client& client) { client.LimitIP = limit; });
}

Result<void> Directory::ResetClientExpiryTimeByEmail(const std::string& email, UnixMs expiry) {
  return applyClientFieldByEmail(email, [&](Client& client) { client.ExpiryTime = expiry; });
}

Result<void> Directory::ResetClientTrafficLimitByEmail(const std::string& email, std::int64_t gigabytes) {
  if (gigabytes < 0) return Fail("totalGB must be >= 0\n");
  std::int64_t bytes = 0;
  if (__builtin_mul_overflow(gigabytes, std::int64_t{1} << 30, &bytes)) return Fail("totalGB is too large\n");
  return applyClientFieldByEmail(email, [&](Client& client) { client.TotalGB = bytes; });
}

Result<void> Directory::SetClientTelegramUserID(std::int64_t trafficId, std::int64_t tgId) {
  const auto found = TRY(store::GetClientInboundByTrafficID(database_, trafficId));
  if (!found.Inbound || !found.Traffic) return Fail("Inbound Not Found For Traffic ID: {}\n", trafficId);
  return applyClientFieldByEmail(found.Traffic->Email, [&](Client& client) { client.TgID = tgId; });
}

}  // namespace changes
