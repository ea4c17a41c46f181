#include "api/frame/receipts.h"

#include "api/frame/callers.h"
#include "api/frame/repeats.h"
#include "base/encoding/hash.h"
#include "store/condition.h"
#include "store/panel/made_changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

// Returns "" for a request whose repeats aren't known by their key.
std::string digestOf(const web::Request& request) {
  const std::string_view key = request.GetHeader("Idempotency-Key");
  const std::string caller = CallerOf(request);
  if (key.empty() || caller.empty() || request.Incoming) return "";
  return Sha256Hex(fmt::format("{}\n{}\n{}\n{}", caller, key, request.Target, request.Body));
}

}  // namespace

web::Response MakeOnce(const Services& panel, const web::Request& request,
                       const std::function<web::Response()>& make) {
  const std::string digest = digestOf(request);
  if (digest.empty()) return make();
  const auto isMade = store::IsMade(panel.Storage.Database, digest, panel.Now());
  if (!isMade) return DatabaseIsAway(isMade.error().Text);
  if (*isMade) return SayItIsMade(panel, request);
  const store::Condition leavesReceipt([&](store::Write& write) { return store::NoteMade(write, digest); });
  return make();
}

}  // namespace api
