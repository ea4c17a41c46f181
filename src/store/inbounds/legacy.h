// Queries for repairing the inbounds that earlier versions stored. They read no more than a repair needs,
// because the settings of an inbound may be large. Updating an inbound that doesn't exist is not an error.
#pragma once

#include <map>

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Returns the inbounds that have one of the protocols, ordered by id.
Result<std::vector<Inbound>> GetInboundsOfProtocols(db::Handle& handle,
                                                    const std::vector<std::string>& protocols);

// Returns the inbounds that have none of the protocols, ordered by id.
Result<std::vector<Inbound>> GetInboundsExceptProtocols(db::Handle& handle,
                                                        const std::vector<std::string>& protocols);

// Returns the VLESS inbounds whose flow isn't disabled, ordered by id.
Result<std::vector<Inbound>> GetInboundsAllowingFlow(db::Handle& handle);

struct InboundShareAddress {
  std::int64_t InboundId = 0;
  std::string Strategy;
  std::string Address;
};
Result<std::vector<InboundShareAddress>> GetInboundShareAddresses(db::Handle& handle);
Result<void> SetInboundShareAddress(Write& write, const InboundShareAddress& share);

struct InboundStream {
  std::int64_t InboundId = 0;
  std::int64_t Port = 0;
  std::string Settings;  // JSON
};

// Returns the stream settings of the VMess, VLESS and Trojan inbounds in which the string "domains" occurs.
Result<std::vector<InboundStream>> GetStreamsWithDomains(db::Handle& handle);

Result<void> SetInboundStreamSettings(Write& write, std::int64_t id, const std::string& settings);

Result<std::map<std::int64_t, std::string>> GetInboundTagsById(db::Handle& handle);
Result<void> SetInboundTag(Write& write, std::int64_t id, const std::string& tag);

}  // namespace store
