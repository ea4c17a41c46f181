// The clients that a search of the Telegram bot lists.
#pragma once

#include "base/time/time.h"
#include "db/handle.h"

namespace store {

struct ClientSearch {
  std::string Text;  // part of "EMAIL REMARK", whatever the letter case; "" for all
  std::optional<std::int64_t> InboundId;  // only the clients of this inbound
  std::int64_t Offset = 0;
  std::int64_t Most = 50;
};

struct FoundClient {
  std::string Email;
  std::string Remark;  // of the client's first inbound, or of the one that is searched; "" if he is on none
  std::int64_t Used = 0;  // bytes
  std::int64_t Total = 0;  // bytes; 0 is unlimited
  UnixMs ExpiryTime = 0;  // 0: never; negative: a duration that starts with the first use
};

// Returns the clients ordered by their first inbound and then by id. Those who are on none come last. What is
// searched for is found first as a name, then at the beginning of names.
Result<std::vector<FoundClient>> SearchClients(db::Handle& handle, const ClientSearch& search, UnixMs now);

Result<std::int64_t> CountClients(db::Handle& handle);

}  // namespace store
