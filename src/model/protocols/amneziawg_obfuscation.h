// What makes the packets of an AmneziaWG server look like no WireGuard: members of its settings, which its
// clients must have alike.
#pragma once

#include "base/json.h"

json::object GenerateObfuscation31();
