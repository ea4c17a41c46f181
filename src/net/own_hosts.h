// Knows which hosts lead to this machine.
//
//   for (const LocalAddress& address : hosts.Known("example.com")) ...
//   if (hosts.LookUpNew(context)) ...  // now Known can tell more
//   if (hosts.Refresh(context)) ...  // a name leads here now, or no longer
//
// Thread-safe.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "base/threads/guarded.h"
#include "base/time/time.h"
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

  // `steadyClock` never jumps, see base/time/time.h.
  OwnHosts(PublicAddresses publicAddresses, Clock steadyClock)
      : publicAddresses_(std::move(publicAddresses)), clock_(std::move(steadyClock)) {}

  // Returns those addresses of a host that belong to this machine. Never waits: a name is unknown until
  // LookUpNew or Refresh has asked for it.
  std::vector<LocalAddress> Known(const std::string& host);

  // Asks for the names that are unknown, for a few seconds at most. Returns false if there were none.
  bool LookUpNew(const Context& context);

  // Like LookUpNew, and now and then asks for all names again. After a failure, their earlier addresses stay.
  // Returns whether Known would answer otherwise than it did, but only once. Cheap if nothing is due.
  bool Refresh(const Context& context);

 private:
  struct Host {
    std::vector<Address> Addresses;
    std::vector<LocalAddress> Answer;  // as last told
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
  void lookUp(const Context& context, const std::vector<std::string>& names);

  const PublicAddresses publicAddresses_;
  const Clock clock_;
  Guarded<State> state_;
  std::once_flag hasRead_;  // its own addresses
};

// Returns the source address of outgoing traffic, for displaying the panel's URL: an IPv6 address only where
// there is no route over IPv4, and "" if there is none at all.
std::string OwnAddress();

// Returns the addresses of all network interfaces.
std::vector<Address> InterfaceAddresses();

}  // namespace net
