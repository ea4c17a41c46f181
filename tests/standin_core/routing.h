// Chooses the outbound for a connection.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "standin_core/document.h"

namespace standin {

struct Flow {
  std::string InboundTag;
  std::string Network = "tcp";
  std::string Host;  // a name or an address
  std::int64_t Port = 0;
  std::string Protocol;
  std::string User;
  std::string Level = "0";  // the user's policy level
};

struct Way {
  std::string OutboundTag;
  std::vector<std::string> GroupTags;  // the balancer that chose it
};

// Geodata lists are treated as empty.
class Routing {
 public:
  void Load(const json::object& section);

  // Adds the section's balancers, and its rules after those that are there.
  Result<void> Append(const json::object& section);
  void RemoveRule(const std::string& tag);

  // Returns the way of the first matching rule, or nullopt.
  std::optional<Way> Find(const Flow& flow, const std::vector<std::string>& outboundTags) const;

  bool HasBalancer(const std::string& tag) const { return balancers_.contains(tag); }
  std::vector<std::string> Selected(const std::string& balancer,
                                    const std::vector<std::string>& outboundTags) const;

  std::map<std::string, std::string> Overrides;  // balancer to outbound, until the next Load

 private:
  json::array rules_;
  std::map<std::string, std::vector<std::string>> balancers_;  // tag to selectors
};

}  // namespace standin
