// Knows which hosts lead to this machine.
//
//   hosts.LookUp(context, "example.com");              // where somebody waits for the answer
//   for (const LocalAddress& address : hosts.Known("example.com")) ...
//   if (hosts.Refresh(context)) ...                    // a name leads here now, or no longer
//
// Thread-safe.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "base/guarded.h"
#include "base/time.h"
#include "net/address_guard.h"

namespace net {

struct LocalAddress {
  Address Value;
  bool IsForwarded = false;  // no interface has it: a router in front of the machine leads it here

  bool operator==(const LocalAddress&) const = default;
};

class OwnHosts {
 public:
  // Returns the machine's addresses as others see them, or other texts while they are unknown.
  using PublicAddresses = std::function<std::vector<std::string>()>;

  // `steadyClock` never jumps, see base/time.h.
  OwnHosts(PublicAddresses publicAddresses, Clock steadyClock)
      : publicAddresses_(std::move(publicAddresses)), clock_(std::move(steadyClock)) {}

  // Returns those addresses of a host that belong to this machine. Never waits: a name is unknown until
  // LookUp or Refresh has asked for it.
  std::vector<LocalAddress> Known(const std::string& host);

  // Asks for a host's addresses now, for a few seconds at most. After a failure the earlier ones stay.
  void LookUp(const Context& context, const std::string& host);

  // Asks for the new names, and now and then for all of them again. Returns whether Known now gives another
  // answer for one of the hosts. Cheap if nothing is due.
  bool Refresh(const Context& context);

 private:
  struct Host {
    std::vector<Address> Addresses;
    std::vector<LocalAddress> Answer;  // the last one
    UnixMs LookedUp = 0;  // 0 if it never was
    UnixMs AskedFor = 0;
  };
  struct State {
    std::vector<Address> OnInterfaces;
    std::vector<std::string> SeenByOthers;
    std::map<std::string, Host> Hosts;

    std::vector<LocalAddress> OwnAmong(const std::vector<Address>& addresses) const;
  };

  void readOwnAddresses();
  std::vector<std::string> takeDue();

  const PublicAddresses publicAddresses_;
  const Clock clock_;
  Guarded<State> state_;
  std::once_flag hasRead_;  // its own addresses
};

}  // namespace net
