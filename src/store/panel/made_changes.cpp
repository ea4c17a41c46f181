/*
 * Remembers digests of made changes for 24 hours. A row exactly that old is ignored by FindMade
 * and deleted by NoteMade, as their two comparisons complement each other.
 */
#include "store/panel/made_changes.h"

#include "db/record.h"
#include "model/panel/rows.h"

namespace store {
namespace {

constexpr UnixMs dayOfChange = 24 * 60 * 60 * 1000;

}  // namespace

Result<std::string> FindMade(db::Handle& handle, const std::string& key, UnixMs now) {
  const auto requests = TRY(handle.Query<std::string>(
      "SELECT request FROM made_changes WHERE digest = ? AND made_at > ?", key, now - dayOfChange));
  return requests.empty() ? "" : requests.front();
}

Result<void> NoteMade(Write& write, const Receipt& receipt) {
  // Goes first, since an expired row with the same digest could otherwise make the insert do
  // nothing.
  TRY(write.Execute("DELETE FROM made_changes WHERE made_at <= ?", write.Now - dayOfChange));
  return db::Insert(write, MadeChange{receipt.Key, receipt.Request, write.Now}, "ON CONFLICT DO NOTHING");
}

Result<void> ForgetMade(Write& write, const Receipt& receipt) {
  return write.Execute("DELETE FROM made_changes WHERE digest = ?", receipt.Key);
}

}  // namespace store
