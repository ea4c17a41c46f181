// Links that the subscription server makes for the pages. Without it they are absent.
#pragma once

#include <functional>

#include "base/context.h"

namespace api {

inline constexpr ErrorKind HappSourceTooLong;

struct Links {
  using List = Result<std::vector<std::string>>;

  // For the host under which the caller reached the panel.
  std::function<List(const std::string& host, std::int64_t userId)> OfInbounds;  // of all of the user
  std::function<List(const std::string& host, const std::string& subId)> OfSubscription;
  std::function<List(const std::string& host, const std::string& email)> OfClient;
  std::function<Result<std::string>(const Context& caller, std::int64_t clientId, const std::string& host)>
      Happ;

  std::function<bool(const std::string& text)> IsShareLink = [](const std::string& text) {
    return text.find("://") != std::string::npos;
  };
};

}  // namespace api
