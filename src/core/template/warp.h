// The outbound "warp" of the template.
#pragma once

#include <map>

#include "base/json.h"

namespace core {

// Takes the private key from the data, and addresses, client id and server from the answer of the
// registration. Answers false when there is no such outbound.
bool ApplyWarp(json::value& config, const std::map<std::string, std::string>& data,
               const json::value& registration);

}  // namespace core
