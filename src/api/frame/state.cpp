#include "api/frame/state.h"

#include "base/encoding/hash.h"
#include "base/random.h"
#include "wiring/storage.h"

namespace api {
namespace {

// Without the key, somebody who may not see a password in the record could try out which one it is.
std::string stateOf(const std::string& record) {
  static const std::string key = RandomText(32);
  return Sha256Hex(key + record);
}

}  // namespace

Result<std::string> ShownState(const Services& panel, const Route& route, const web::Request& request) {
  return route.Shows ? stateOf(TRY(route.Shows(panel, panel.Storage.Database, request))) : "";
}

store::Condition::Check CheckOfState(const Services& panel, const Route& route, const web::Request& request) {
  std::string state = route.Replaces ? request.Query("state") : "";
  if (state.empty()) return nullptr;
  return [&, state = std::move(state)](db::Handle& handle) -> Result<void> {
    if (stateOf(TRY(route.Replaces(panel, handle, request))) == state) return {};
    return FailAt({"state", "changed"}, "somebody has changed it meanwhile");
  };
}

}  // namespace api
