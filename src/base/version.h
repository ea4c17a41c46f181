// Release versions such as "3.9.1" or "v3.9.1".
#pragma once

#include <optional>
#include <string_view>

namespace version {

// -1, 0 or 1; nothing when one of them is not three numbers, as "dev+..." never is.
std::optional<int> Compare(std::string_view a, std::string_view b);

}  // namespace version
