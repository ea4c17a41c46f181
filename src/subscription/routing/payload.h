// The forms in which routing rules reach client apps, and the checks that bring them into a normal form.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "subscription/routing/clash_layout.h"

namespace subscription {

// The limit, in bytes, of a deeplink that is sent as a header.
inline constexpr std::size_t LongestRoutingHeader = 8192;

// Returns the base64 behind the prefix of a Happ or Incy routing deeplink, or nullopt for any other text.
std::optional<std::string_view> RoutingDeeplinkPayload(std::string_view text);

// Returns the object without white space and with sorted keys. Fails for any other JSON value.
Result<std::string> ValidateAndCompactJSONObject(std::string_view text);

// Returns a Happ deeplink of one line. A JSON object is wrapped in one; a valid deeplink is only trimmed.
Result<std::string> NormalizeHappRouting(std::string_view text);

// A checked remote Clash document.
struct ClashRouting {
  std::string Text;  // trimmed
  std::shared_ptr<const ClashLayout> WithoutDns;
  std::shared_ptr<const ClashLayout> WithDns;
};

// Slow for a large document: keep the result.
Result<ClashRouting> NormalizeClashRouting(std::string_view text);

// Fails for Clash rules as the operator enters them if apps would refuse every profile with them. A URL
// passes, as its document is checked when it is fetched.
Result<void> CheckClashRules(const std::string& setting);

}  // namespace subscription
