#include "store/panel/made_changes.h"

#include "db/record.h"
#include "model/panel/rows.h"

namespace store {
namespace {

constexpr UnixMs dayOfChange = 24 * 60 * 60 * 1000;

}  // namespace

Result<bool> IsMade(db::Handle& handle, const std::string& digest, UnixMs now) {
  const auto times = TRY(handle.Query<std::int64_t>(
      "SELECT made_at FROM made_changes WHERE digest = ? AND made_at > ?", digest, now - dayOfChange));
  return !times.empty();
}

Result<void> NoteMade(Write& write, const std::string& digest) {
  TRY(write.Execute("DELETE FROM made_changes WHERE made_at <= ?", write.Now - dayOfChange));
  TRY(db::Insert(write, MadeChange{digest, write.Now}, "ON CONFLICT DO NOTHING"));
  return {};
}

Result<void> ForgetMade(Write& write, const std::string& digest) {
  TRY(write.Execute("DELETE FROM made_changes WHERE digest = ?", digest));
  return {};
}

}  // namespace store
