// Updates the outbound "warp" of the template.
#pragma once

#include <map>

#include "base/json/json.h"

namespace core {

// Sets the private key from `data`, and the addresses, client id and peer from `registration`, the response
// of the WARP service. Keeps what the response lacks. Returns false if there is no such outbound.
bool ApplyWarp(json::value& config, const std::map<std::string, std::string>& data,
               const json::value& registration);

}  // namespace core
