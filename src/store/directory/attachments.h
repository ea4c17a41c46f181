// Which clients an inbound has, and which other inbounds have them too.
#pragma once

#include <unordered_set>

#include "model/clients/client.h"
#include "model/inbounds/inbound.h"
#include "model/protocols/tunnel_addresses.h"
#include "store/writer.h"

namespace store {

// The clients of an inbound as the directory has them, by id, each with the flow and the password that it has
// there.
Result<std::vector<Client>> ListForInbound(db::Handle& handle, std::int64_t inboundId);
Result<std::vector<Client>> ListForInboundBySubId(db::Handle& handle, std::int64_t inboundId,
                                                  const std::string& subId);

// Which of the emails clients of other inbounds have. The answer holds them folded (model/emails.h).
Result<std::unordered_set<std::string>> EmailsUsedByOtherInbounds(db::Handle& handle,
                                                                  const std::vector<std::string>& emails,
                                                                  std::int64_t inboundId);

// Fails for the first client whose email somebody else has. The same email under the same subscription id is
// the same person.
Result<void> CheckEmailsExistForClients(db::Handle& handle, const std::vector<Client>& clients);

// The tunnel addresses of clients of the other WireGuard and AmneziaWG inbounds. Clients whose folded emails
// are among `except` may have the same address everywhere.
Result<ClaimedAddresses> OtherTunnelAllowedIPs(db::Handle& handle, std::int64_t inboundId,
                                               const std::unordered_set<std::string>& except);

// "The column is one of these people":
//   handle.Query<...>("... WHERE " + FoldedEmailIn(handle, "email"), FoldedEmailList(emails))
// SQLite knows the small letters of ASCII alone, so it may miss somebody whose name is written otherwise.
std::string FoldedEmailIn(const db::Handle& handle, const std::string& column);
std::string FoldedEmailList(const std::vector<std::string>& emails);

}  // namespace store
