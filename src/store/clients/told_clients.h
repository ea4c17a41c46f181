// What a master tells its node beside the entries of an inbound's clients, as it is nothing that the node's
// operator or another master could change.
#pragma once

#include "base/json/fields.h"
#include "store/writer.h"

namespace store {

struct ToldClients {
  // How many periods a client has had. A node counts from zero, and would renew him as often again.
  struct Renewed {
    std::string Email;
    std::int64_t Renewals = 0;

    static std::span<const Field> Fields();
  };
  std::vector<Renewed> Renewals;

  std::vector<std::string> Deleted;  // and not merely taken off the inbound; emails there

  static std::span<const Field> Fields();
};

// The part of a request's body that holds it. Older panels ignore it.
struct WithToldClients {
  ToldClients Told;

  static std::span<const Field> Fields();
};

// Returns what the node may have yet to hear of the inbound's clients, and of those who were deleted. With an
// `email`, only of that client.
Result<ToldClients> ClientsToTell(db::Handle& handle, std::int64_t nodeId, std::int64_t inboundId,
                                  const std::string& email = "");

// Returns it without the renewals of those who are on this panel already: other masters would take another
// count for a renewal. Call it in the same write as TakeToldClients, before the entries are stored.
Result<ToldClients> ForNewcomers(db::Handle& handle, ToldClients told);

// Takes it over at the end of the write that has stored the entries. Only those who are on no inbound are
// deleted.
Result<void> TakeToldClients(Write& write, const ToldClients& told);

}  // namespace store
