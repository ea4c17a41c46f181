// Share links, which the subscription server generates for the pages. Without that server the functions are
// unset. `host` is the name under which the caller reached the panel.
#pragma once

#include <functional>

#include "base/context.h"

namespace api {

inline constexpr ErrorKind HappSourceTooLong;

struct Links {
  using List = Result<std::vector<std::string>>;

  // Returns the links of all clients on the user's inbounds.
  std::function<List(const std::string& host, std::int64_t userId)> OfInbounds;

  std::function<List(const std::string& host, const std::string& subId)> OfSubscription;
  std::function<List(const std::string& host, const std::string& email)> OfClient;

  // Returns an encrypted link to the client's subscription. May fail with HappSourceTooLong.
  std::function<Result<std::string>(const Context& caller, std::int64_t clientId, const std::string& host)>
      Happ;
};

}  // namespace api
