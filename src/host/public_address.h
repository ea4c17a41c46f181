// The addresses under which the internet sees this machine, as echo services tell them.
//
// They are looked up in the background, and only while somebody asks. Any thread may use it.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/environment.h"
#include "base/fields.h"
#include "base/tasks.h"
#include "base/time.h"
#include "net/http_client.h"

namespace host {

// Each is "" until its first lookup ends, and "N/A" while none has found anything.
struct PublicIPs {
  std::string IPv4;
  std::string IPv6;

  static std::span<const Field> Fields();
};

// Pages that hold the caller's address as plain text, in the order in which they are tried.
struct EchoServices {
  std::vector<std::string> IPv4;
  std::vector<std::string> IPv6;

  // Public ones, unless TOLVI_IPV4_ECHO or TOLVI_IPV6_ECHO list others, with commas, or none.
  static EchoServices Of(const Environment& environment);
};

class PublicAddress {
 public:
  PublicAddress(const net::HttpClient& client, EchoServices services, Clock clock);

  // What is known now. Starts a lookup when one is due, and never waits for it.
  PublicIPs Known();

  // The same, but waits for the lookup while nothing at all is known.
  PublicIPs Resolve();

  void WaitForLookup();  // returns at once when none runs

 private:
  struct Family {
    std::vector<std::string> Services;
    std::size_t AddressSize;
    std::span<const std::chrono::seconds> Pauses;  // after the first failure in a row, the second ...

    std::string Address;
    UnixMs NextLookup = 0;
    std::size_t Failures = 0;
  };

  void lookUp(const Context& context, const std::vector<Family*>& due);
  std::optional<std::string> ask(const Context& context, const Family& family) const;
  void keep(Family& family, const std::optional<std::string>& found) const;

  const net::HttpClient& client_;
  const Clock clock_;

  std::mutex mutex_;
  std::condition_variable lookupEnded_;
  Family ipv4_;
  Family ipv6_;
  bool lookingUp_ = false;
  Tasks tasks_;  // ends first
};

}  // namespace host
