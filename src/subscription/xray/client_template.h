// The frame of every client configuration: local listeners, DNS, policy and routing. Thread-safe.
#pragma once

#include <memory>

#include "base/mutex.h"
#include "model/panel/all_setting.h"
#include "subscription/routing/json_routing.h"

namespace subscription {

class ClientTemplate {
 public:
  // Reads subJsonRules, subJsonRoutingRules and subJsonDns. What is unusable in them is ignored.
  ClientTemplate(const AllSetting& settings, JsonRouting& routing);

  // Returns the template with the routing profile applied. While the profile is unavailable, the last one
  // stays.
  std::shared_ptr<const json::object> Baked();

  // Returns the template without a routing profile.
  const json::object& Plain() const { return *plain_; }

 private:
  JsonRouting& routing_;
  const std::string routingRules_;
  const std::optional<json::object> dns_;
  const std::shared_ptr<const json::object> plain_;

  Mutex mutex_;
  std::shared_ptr<const JsonRoutingSpec> bakedSpec_ GUARDED_BY(mutex_);
  std::shared_ptr<const json::object> baked_ GUARDED_BY(mutex_);
};

// Returns a whole client configuration with these settings, and a placeholder for the server, to ask a core
// whether it accepts them.
json::object SampleConfiguration(AllSetting settings);

// Returns a copy of the template under this name, with `proxies` in front of its outbounds and a way to look
// up their servers.
json::object Configuration(const json::object& frame, std::string_view remarks, json::array proxies);

}  // namespace subscription
