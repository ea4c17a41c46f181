#include "changes/clients/still_off.h"

#include "base/logging/logger.h"
#include "model/clients/emails_of.h"
#include "model/clients/service.h"
#include "model/meanings.h"
#include "model/traffic/renewal.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// Whoever has ended by his limits and is within them now goes on with the next charge.
ServiceFacts factsOf(const ClientTraffic& row) {
  return {.Enable = row.Enable || IsEndedByLimits(row),
          .ExpiryTime = HasRenewalsLeft(row) ? 0 : row.ExpiryTime,
          .Total = row.Total,
          .Used = store::UsedTraffic(row.Up, row.Down),
          .HasOtherServers = true};  // how his servers are isn't asked here
}

std::string reasonFor(std::string_view rule) {
  if (rule == Hindrance::Ended) return "expired";
  return rule == Hindrance::UsedUp ? "quota used up" : "switched off";
}

}  // namespace

std::vector<StillOffClient> FindStillOff(db::Handle& handle, const std::vector<std::string>& emails,
                                         UnixMs now) {
  const auto rows = store::GetActiveClientTraffics(handle, emails, now);
  // The change is made, and whoever heard of a failure would make it once more.
  if (logger::WarnIfFailed(rows, "tell who is still off")) return {};
  std::vector<StillOffClient> off;
  for (const ClientTraffic& row : *rows)
    if (const ClientService service = ServiceOf(factsOf(row), now); !service.IsServed) {
      const std::string& rule = service.Hindrances.front().Reason;
      off.push_back({row.Email, reasonFor(rule), rule});
    }
  auto records = store::ClientRecordsByEmail(handle, EmailsOf(off));
  if (!logger::WarnIfFailed(records, "tell the ids of those who are still off"))
    for (StillOffClient& client : off) client.ClientId = (*records)[client.Email].Id;
  std::ranges::sort(off, {}, &StillOffClient::Email);
  return off;
}

std::span<const Field> StillOffClient::Fields() {
  static constexpr Field fields[] = {
      Key<&StillOffClient::Email>("email"), Key<&StillOffClient::Reason>("reason"),
      Key<&StillOffClient::Rule>("rule").Means("ended, usedUp or off: switched off by an operator"),
      Key<&StillOffClient::ClientId>("id").Means(ClientIdMeaning).OmitEmpty()};
  return fields;
}

}  // namespace changes
