// From where a client is connected, and which of his addresses exceed his IP limit.
//
// An address counts while data comes from it. The newest ones stay, so a phone that moves to another network
// is served at once, and what it left behind is no second device. An address beyond the limit doesn't become
// a new one by trying again and again. IPv4 and IPv6 are counted apart, as one phone uses both, and a home
// has one network of IPv6 where it has one address of IPv4.
//
// No input or output. All moments are of one steady clock.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/time/time.h"
#include "net/address_guard.h"
#include "net/io/endpoint.h"

namespace changes {

// Addresses and networks that never count against an IP limit.
class IpLimitAllowlist {
 public:
  // `text` is a list with commas. Entries that are neither an address nor a prefix are ignored.
  explicit IpLimitAllowlist(std::string_view text = "");

  // Accepts an IPv6 address in brackets too, as the core reports it.
  bool Contains(std::string_view ip) const;

 private:
  struct Entry {
    net::Prefix Prefix;
    std::string Zone;  // of a single IPv6 address, such as "%eth0"
  };
  std::vector<Entry> entries_;
};

class Whereabouts {
 public:
  // Who has heard the client there.
  enum class Witness {
    Core,  // tells within seconds
    OwnServer,  // a protocol server of the panel; tells up to 2 minutes late
    Node,  // likewise
  };

  // After so long without data from there, Judge forgets an address. What nodes report is up to as old.
  static constexpr UnixMs LongSilence = 120'000;

  // Moments that aren't newer than those known change nothing.
  void Hear(const std::string& address, UnixMs moment, Witness witness);

  // What to do about each address. None appears twice for the same data.
  struct Verdict {
    std::vector<std::string> Surplus;  // data comes from there, beyond the limit; not of nodes
    std::vector<std::string> Deserted;  // left open, while others use up the limit
    std::vector<std::string> Welcome;  // was surplus, and isn't any more
  };

  // A limit of 0 lets everything in.
  Verdict Judge(std::int64_t limit, const IpLimitAllowlist& allowlist, UnixMs now);

  bool IsEmpty() const { return addresses_.empty(); }

  // Returns when the client was last heard there, or nullopt if that isn't known.
  std::optional<UnixMs> LastHeard(const std::string& address) const;

  // Whether data from there is beyond the limit.
  bool IsKeptOut(const std::string& address) const;

  // Whether a device is kept out while others go on. What a phone has left open in another network is none.
  bool IsBeyondLimit() const;

  // Whether it was a protocol server of the panel that heard the client there last.
  bool IsServedByPanel(const std::string& address) const;

 private:
  // `Arrived` <= `Came` <= `Latest` always holds.
  struct Place {
    net::Ip Network;  // what counts as one; see net::Ip::Network
    UnixMs Arrived = 0;  // decides who is the newest
    UnixMs Came = 0;  // after the latest silence
    UnixMs Latest = 0;
    UnixMs Judged = 0;  // the latest data for which it was surplus or deserted
    Whereabouts::Witness Witness = Witness::Core;
    bool IsKeptOut = false;
    int Tries = 0;  // how often it was surplus while the others went on
  };
  using Places = std::vector<std::pair<const std::string, Place>*>;

  static void judge(Places places, std::size_t limit, UnixMs now, Verdict& verdict);

  std::map<std::string, Place> addresses_;
};

}  // namespace changes
