// Who has which ports of a machine forwarded. All its AmneziaWG inbounds share them: if two clients had the
// same one, the visitors of one would reach the other's device.
//
//   PortClaims ports;
//   TRY(ports.Claim(handle, inbound, "anna", "8000-8010"));  // while the operation is planned
//   TRY(ports.Repeat(write));  // in its write, before anything is stored
//
// Masters are never refused, so what they send isn't claimed.
#pragma once

#include <map>
#include <unordered_map>

#include "db/handle.h"
#include "store/inbounds/rows.h"

namespace store {

class PortClaims {
 public:
  // Gives the client the ports of a list such as "80, 2000-2050". Fails if somebody else has one that the
  // client hasn't had yet; whoever is switched off keeps his. Does nothing if `inbound` forwards no ports.
  Result<void> Claim(db::Handle& handle, const InboundPlace& inbound, const std::string& email,
                     const std::optional<std::string>& forwardedPorts);

  // Makes all claims again. Fails if a port has been given to somebody else since.
  Result<void> Repeat(db::Handle& handle) const;

 private:
  struct Made {
    InboundPlace Inbound;
    std::string Email;
    std::string Ports;
  };
  using Owners = std::unordered_map<std::int64_t, std::vector<std::string>>;  // emails by port
  static Result<Owners> read(db::Handle& handle, std::int64_t nodeId);

  std::map<std::int64_t, Owners> machines_;  // by node id, 0 for this one
  std::vector<Made> made_;
};

}  // namespace store
