// Outbounds that must not be tested beside themselves: the server of a tunnel answers only the device that it
// heard last. A second one with the same key stops the users of the first for about 15 s.
#pragma once

#include <functional>

#include "base/json/json.h"

namespace outbounds {

// What runs while others are being tested.
struct RunningOutbounds {
  // Returns the outbounds of the panel's core, in the form in which it got them. Empty while it is down.
  std::function<json::array()> List = [] { return json::array(); };

  // Calls `work` with the URL of a SOCKS proxy that leads to an outbound of the panel's core, or with "" if
  // there is none.
  std::function<void(const std::string& tag, const std::function<void(const std::string& proxy)>& work)>
      WithProxy = [](const auto&, const auto& work) { work(""); };

  // Whether the panel has a tunnel for this AmneziaWG outbound, with these very settings.
  std::function<bool(const json::value& outbound)> HasTunnel = [](const json::value&) { return true; };
};

enum class TrialWay {
  OwnCore,
  RunningCore,  // it is in use, as it stands
  Interrupting,  // like OwnCore, but cuts others who use its key
  NotStored,  // only the panel itself can be the other end, and it has other settings
};

// Returns the outbound, and those of `all` that it sends its connections through.
std::vector<const json::value*> ChainOf(const json::value& outbound, const json::array& all);

// Returns how an outbound can be tested. `all` has the outbounds that it may send its connections through.
TrialWay WayToTest(const json::value& outbound, const json::array& all, const RunningOutbounds& running);

}  // namespace outbounds
