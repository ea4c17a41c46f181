// Which ports of a host can't be forwarded to clients of AmneziaWG inbounds, since something listens there.
#pragma once

#include "store/writer.h"

namespace store {

struct PortConflictContext {
  struct Holder {
    std::int64_t Id = 0;
    std::string Name;
    std::int64_t Port = 0;
    std::int64_t RelayPort = 0;  // 0 for none
  };
  std::int64_t WebPort = 0;
  std::vector<Holder> Inbounds;
};

// Of a node, or of this panel, which listens on the web port itself.
Result<PortConflictContext> LoadPortConflictContext(db::Handle& handle, std::optional<std::int64_t> nodeId,
                                                    std::int64_t webPort);

// Says what the first conflict is, "" when there is none.
std::string CheckForwardedPortsConflict(const PortConflictContext& context, std::string_view forwardedPorts);

}  // namespace store
