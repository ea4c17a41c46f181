// Debug messages about single requests.
#pragma once

namespace subscription {

// Whether another debug message about a request may be written. Strangers cause them, and could push
// everything else out of the log file: so after the first hundred there is only one a second. Thread-safe.
bool MayLogRequest();

}  // namespace subscription
