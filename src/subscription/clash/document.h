// A subscription as a Clash profile in YAML:
//
//   Content content = TRY(collector.Collect({.SubId = id, .Host = host, .Format = Format::Clash}));
//   const ClashDocument document = TRY(clash.GetClash(content));
//
// Clash apps refuse a whole profile for one entry that they can't load, so whatever they can't load or would
// misread is left out. Thread-safe, and never waits.
#pragma once

#include <memory>

#include "subscription/collect/content.h"

namespace subscription {

class ClashLayout;
class RemoteRoutingResolver;

// Both members are empty if the subscription has nothing for Clash. Only Body is empty if its entries are
// withheld, by host rules or because a client is inactive.
struct ClashDocument {
  std::string Body;
  std::string Userinfo;
};

inline constexpr ErrorKind NoClashForWindowsProxies;

class SubClashService {
 public:
  struct Options {
    bool EnableRouting = false;  // subClashEnableRouting
    std::string ClashRules;  // subClashRules
    bool ClashRemoteDNS = false;  // subClashRemoteDNS
  };

  // Parses inline rules, so build it once and not for each request.
  SubClashService(RemoteRoutingResolver& resolver, Options options);

  // The profile for mihomo. Has the default rule for as long as a remote source of rules is unavailable, and
  // where apps would refuse it for the inline rules.
  Result<ClashDocument> GetClash(Content& content) const;

  // The subset that Clash for Windows reads, without routing rules. Fails with NoClashForWindowsProxies if
  // nothing of the subscription is left.
  Result<ClashDocument> GetClashLegacy(Content& content) const;

 private:
  std::shared_ptr<const ClashLayout> routedLayout() const;

  RemoteRoutingResolver& resolver_;
  const Options options_;
  const std::shared_ptr<const ClashLayout> plain_;
  const std::shared_ptr<const ClashLayout> inline_;  // null unless routing is on and its rules are inline
};

}  // namespace subscription
