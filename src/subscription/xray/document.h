// A subscription as complete configurations for a client's Xray core: one for each endpoint, balancer and
// external link. Thread-safe.
#pragma once

#include "db/handle.h"
#include "subscription/collect/content.h"
#include "subscription/xray/client_template.h"

namespace subscription {

class SubJsonService {
 public:
  enum class Shape {
    Array,
    ObjectIfSingle,  // a lone configuration stands for itself
  };

  // Parses the settings of the JSON format, so build it once and not for each request.
  SubJsonService(const AllSetting& settings, db::Handle& database, JsonRouting& routing);

  // Returns nullopt if the subscription has nothing in this format, and "" if its configurations are only
  // withheld, by host rules or because a client is inactive.
  std::optional<std::string> GetJson(Content& content, Shape shape);

 private:
  struct Group;
  std::vector<Group> groupsOf(Content& content, const json::object& frame) const;
  json::array withBalancers(std::vector<Group> groups, const json::object& frame) const;

  db::Handle& database_;
  ClientTemplate template_;
  const json::object mux_;
  const json::object finalMask_;
  const json::object observatory_;
};

}  // namespace subscription
