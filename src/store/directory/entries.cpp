#include "store/directory/entries.h"

#include "base/text/text.h"
#include "model/inbounds/document.h"
#include "store/inbounds/rows.h"

namespace store {

Result<std::vector<std::string>> EmailsByInbound(db::Handle& handle, std::int64_t inboundId) {
  const Inbound inbound = TRY(GetInbound(handle, inboundId));
  std::vector<std::string> emails;
  for (const Client& client : TRY(ParseInboundSettingsClients(inbound.Settings.Text)))
    if (std::string email = Trim(client.Email); !email.empty()) emails.push_back(std::move(email));
  return emails;
}

}  // namespace store
