#include "subscription/serving/request_log.h"

#include "base/logging/stranger_log.h"

namespace subscription {

// Like the log itself, the count belongs to the process.
bool MayLogRequest() {
  static logger::Ration ration(std::chrono::seconds(1));
  return ration.Take();
}

}  // namespace subscription
