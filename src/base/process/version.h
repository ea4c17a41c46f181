// The panel's own version, and the order of releases such as "3.9.1" or "v3.9.1".
#pragma once

#include <optional>
#include <string>
#include <string_view>

// Returns "3.9.1", or for a development build "dev+" and the commit.
std::string GetPanelVersion();

namespace version {

// Returns -1, 0 or 1 if `a` is older than, equal to or newer than `b`. Returns nullopt if either is not three
// numbers, such as "dev+...".
std::optional<int> Compare(std::string_view a, std::string_view b);

}  // namespace version
