// Brings clients to inbounds: new ones, and those whom the panel has already to inbounds that they lack.
//
//   std::vector<Joiner> joiners{{.Wish = {.Client = client, .InboundIds = {1, 3}}}};
//   TRY(JoinInbounds(turn, inbounds, joiners, Sender::Panel));
//
// A client exists already if one has the same email and subscription id. What the wish names then counts on
// all his inbounds, and everything else stays as it is. If he lacks none of the inbounds, nothing changes:
// the wish may have come twice.
#pragma once

#include "changes/clients/inbound_clients.h"
#include "changes/sender.h"
#include "model/clients/payload.h"

namespace changes {

struct Joiner {
  // The caller has validated the client's fields. Credentials may be missing. Each inbound is listed once.
  ClientCreatePayload Wish;

  std::vector<std::string> Named = {};  // the keys of the values that a client who exists gets

  bool Names(std::string_view key) const { return std::ranges::count(Named, key) > 0; }

  enum class Outcome { Created, Joined, Unchanged, Refused };
  Joiner::Outcome Outcome = Outcome::Refused;
  InboundIds Joined = {};  // the inbounds to which he has come
  std::optional<Error> Refusal = {};
  std::int64_t RefusedBy = 0;  // the inbound, if it was one
  bool MayGoOn = false;  // he was off and has new values, so call Hooks::EnforceLimits
};

// What became of a joiner, for the answer to a request.
struct JoinReport {
  std::string Email;
  std::string Outcome;
  InboundIds Joined;
  std::string Reason;  // why he was refused

  static constexpr const char* OutcomeMeaning =
      "created; joined: he was here, and has come to further inbounds, with the values that the call names; "
      "unchanged: he was on all of them, and nothing was changed, whatever the call names; refused";

  static std::span<const Field> Fields();
};
JoinReport ReportOf(const Joiner& joiner);

// Sets the outcomes. All who are not refused join in one write; the function fails if that write does.
Result<void> JoinInbounds(const ClientLocks::Turn& turn, InboundClients& inbounds,
                          std::vector<Joiner>& joiners, Sender sender);

}  // namespace changes
