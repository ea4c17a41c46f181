// The machine's public IP addresses, as echo services report them, and its name if that leads to them.
//
// Lookups run in the background and only on demand. Thread-safe.
#pragma once

#include <condition_variable>

#include "base/json/fields.h"
#include "base/mutex.h"
#include "base/process/environment.h"
#include "base/threads/tasks.h"
#include "base/time/time.h"
#include "net/http_client.h"

namespace host {

// An address is "" until its first lookup ends, and "N/A" if no lookup has succeeded yet.
struct PublicIPs {
  std::string IPv4;
  std::string IPv6;

  static std::span<const Field> Fields();
};

// URLs that return the caller's address as plain text, in the order in which they are tried.
struct EchoServices {
  std::vector<std::string> IPv4;
  std::vector<std::string> IPv6;

  // Returns the built-in services. TOLVI_IPV4_ECHO and TOLVI_IPV6_ECHO replace them with a comma-separated
  // list, which may be empty.
  static EchoServices Of(const Environment& environment);
};

// Returns the name that the machine gives itself, or "". It may mean nothing to others.
std::string MachineName();

class PublicAddress {
 public:
  PublicAddress(const net::HttpClient& client, EchoServices services, Clock clock,
                std::string machineName = MachineName());

  // Returns the cached addresses. Starts a lookup if one is due, without waiting for it.
  PublicIPs Known();

  // Returns the machine's name if others reach it by that, as of the latest lookup, or "".
  std::string KnownName();

  // Like Known, but waits for the lookup if both addresses are still "".
  PublicIPs Resolve();

  // Returns at once if no lookup is running.
  void WaitForLookup();

 private:
  struct Family {
    std::vector<std::string> Services;
    std::size_t AddressSize;
    std::span<const std::chrono::seconds> Pauses;  // backoff after consecutive failures

    std::string Address;
    UnixMs NextLookup = 0;
    std::size_t Failures = 0;
  };

  void lookUp(const Context& context, const std::vector<Family*>& due);
  std::optional<std::string> ask(const Context& context, const Family& family) const;
  void keep(Family& family, const std::optional<std::string>& found) const;

  const net::HttpClient& client_;
  const Clock clock_;
  const std::string machineName_;

  Mutex mutex_;
  std::condition_variable lookupEnded_;
  Family ipv4_ GUARDED_BY(mutex_);
  Family ipv6_ GUARDED_BY(mutex_);
  bool lookingUp_ GUARDED_BY(mutex_) = false;
  bool hasPublicName_ GUARDED_BY(mutex_) = false;
  Tasks tasks_;  // last, so that its threads are joined first
};

// Tells whether a host name leads to this machine, so that a mistyped one is noticed before anybody relies on
// it. Waits for the DNS, but for a few seconds at most. False for a name that can't be resolved, that only
// this machine itself would find here, or that leads to a CDN or a proxy before it.
bool LeadsHere(const Context& context, const std::string& name, const PublicIPs& own);

// Like LeadsHere, but only true for names by which everybody reaches the machine at one of these addresses.
bool IsPublicName(const Context& context, const std::string& name, const PublicIPs& own);

}  // namespace host
