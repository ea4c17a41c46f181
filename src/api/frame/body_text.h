// Rejects texts that no request may contain, whatever its route. The ReadBody functions (api/frame/route.h)
// check it; a handler that parses a body by itself must do so too.
#pragma once

#include <string_view>

#include "base/result.h"

namespace api {

// Fails if the text is not UTF-8 or holds a NUL: the databases, the core and JSON each store or cut such text
// differently. If it is JSON, the same goes for its strings, and its depth and the length of its lists are
// limited, because either multiplies the memory and storage that it takes. Looks into JSON inside strings
// too.
Result<void> CheckBodyText(std::string_view text);

}  // namespace api
