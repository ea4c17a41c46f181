// Reads a share link as apps built on sing-box do. Most phone apps are.
#pragma once

#include "base/result.h"

namespace test {

// Fails for a link with which such an app can't connect, or whose server it doesn't even list.
Result<void> ReadAsSingBox(const std::string& link);

}  // namespace test
