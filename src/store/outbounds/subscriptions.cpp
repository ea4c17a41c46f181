/*
 * Stores outbound subscriptions, their order and what was last fetched from them. A fetch runs
 * outside of these functions: GetDueOutboundSubscriptions says which ones to fetch, and
 * StoreFetchedOutbounds or StoreFetchError records the outcome, but only if the address is still
 * the one that was fetched. Inserting and updating fill in a free default prefix if none is given,
 * and MoveOutboundSubscription renumbers the priorities.
 */
#include "store/outbounds/subscriptions.h"

#include <set>

#include "base/text/text.h"
#include "db/record.h"

namespace store {
namespace {

// The id decides between equal priorities. They do occur: after the first of 0, 1, 2 is deleted,
// the next insertion counts two rows and gets 2 again.
constexpr const char* inOrder = "ORDER BY priority, id";

// Returns the number of a default prefix, or 0 for any other.
std::int64_t numberIn(std::string_view prefix) {
  // The shortest default prefix has five characters, such as "sub7-". From "sub12-", the two
  // characters after "sub" are taken, which gives 12.
  if (!prefix.starts_with("sub") || !prefix.ends_with('-') || prefix.size() < 5) return 0;
  return ParseInteger(prefix.substr(3, prefix.size() - 4)).value_or(0);
}

}  // namespace

Result<std::vector<OutboundSubscription>> ListOutboundSubscriptions(db::Handle& handle) {
  return db::Find<OutboundSubscription>(handle, inOrder);
}

Result<std::vector<OutboundSubscription>> GetEnabledOutboundSubscriptions(db::Handle& handle) {
  return db::Find<OutboundSubscription>(handle, fmt::format("WHERE enabled {}", inOrder));
}

Result<OutboundSubscription> GetOutboundSubscription(db::Handle& handle, std::int64_t id) {
  return db::First<OutboundSubscription>(handle, "WHERE id = ?", id);
}

Result<std::vector<std::tuple<std::int64_t, std::string>>> GetDueOutboundSubscriptions(db::Handle& handle,
                                                                                       UnixMs now) {
  // Times are stored in seconds here, so `now` is divided. With an interval of 600, a subscription
  // updated at 1000 is due from 1600 on. One that was never updated is due at once.
  return handle.Query<std::int64_t, std::string>(
      fmt::format("SELECT id, remark FROM outbound_subscriptions WHERE enabled AND "
                  "(last_updated = 0 OR last_updated <= ? - update_interval) {}",
                  inOrder),
      now / 1000);
}

Result<std::string> NextDefaultSubPrefix(db::Handle& handle, std::int64_t exceptFor) {
  const auto others = handle.Query<std::int64_t, std::string>(
      "SELECT id, tag_prefix FROM outbound_subscriptions WHERE id <> ?", exceptFor);
  std::set<std::int64_t> used;
  // A prefix of another kind adds 0, which does no harm, as the search begins at 1. With an empty
  // prefix at id 1, "sub2-" and "my-", the result is "sub3-".
  for (const auto& [id, prefix] : TRY(others))
    used.insert(prefix.empty() ? id : numberIn(prefix));  // without a prefix, the id stands in its place
  std::int64_t number = 1;
  while (used.contains(number)) ++number;
  return fmt::format("sub{}-", number);
}

Result<OutboundSubscription> InsertOutboundSubscription(Write& write, OutboundSubscription subscription) {
  if (subscription.TagPrefix.empty()) subscription.TagPrefix = TRY(NextDefaultSubPrefix(write));
  // Counted before the insertion, so with places 0 to 2 taken, the new one gets 3 and comes last.
  subscription.Priority =
      TRY(write.Query<std::int64_t>("SELECT COUNT(*) FROM outbound_subscriptions")).front();
  subscription.CreatedAt = subscription.UpdatedAt = write.Now;
  subscription.Id = TRY(db::Insert(write, subscription));
  return subscription;
}

Result<void> UpdateOutboundSubscription(Write& write, OutboundSubscription subscription) {
  // Its own row is left out of the search, so a subscription whose prefix "sub2-" was cleared can
  // get the same one again.
  if (subscription.TagPrefix.empty())
    subscription.TagPrefix = TRY(NextDefaultSubPrefix(write, subscription.Id));
  // The priority, the creation time and the fetched data aren't among these columns, so an edit
  // can't overwrite them with stale values.
  const auto changed = TRY(write.Execute(
      "UPDATE outbound_subscriptions SET remark = ?, url = ?, enabled = ?, allow_private = ?, "
      "allow_insecure = ?, user_agent = ?, tag_prefix = ?, update_interval = ?, prepend = ?, updated_at = ? "
      "WHERE id = ?",
      subscription.Remark, subscription.Url, subscription.Enabled, subscription.AllowPrivate,
      subscription.AllowInsecure, subscription.UserAgent, subscription.TagPrefix, subscription.UpdateInterval,
      subscription.Prepend, write.Now, subscription.Id));
  if (changed == 0) return FailAs(db::NotFound, "record not found");
  return {};
}

Result<void> DeleteOutboundSubscription(Write& write, std::int64_t id) {
  // This leaves a gap in the priorities, which keeps the order intact and is closed by the next
  // move.
  return write.Execute("DELETE FROM outbound_subscriptions WHERE id = ?", id);
}

Result<void> MoveOutboundSubscription(Write& write, std::int64_t id, Toward end) {
  const auto read = write.Query<std::int64_t, std::int64_t>(
      fmt::format("SELECT id, priority FROM outbound_subscriptions {}", inOrder));
  auto rows = TRY(read);
  const auto row = std::ranges::find(rows, id, [](const auto& row) { return std::get<0>(row); });
  if (row == rows.end()) return FailAs(db::NotFound, "subscription not found\n");
  // It is at that end already. The row was found, so there is a last one to compare with.
  if (row == (end == Toward::Start ? rows.begin() : rows.end() - 1)) return {};
  // Moves it by one place, not all the way to the end.
  std::iter_swap(row, end == Toward::Start ? row - 1 : row + 1);

  std::int64_t place = 0;
  // Each tuple still carries its stored priority after the swap, so only rows whose place differs
  // are written. With A, B and C at 0, 1, 1, moving C toward the start gives A, C, B, and only B
  // is written, with 2.
  for (const auto& [moved, priority] : rows) {
    if (priority != place)
      TRY(write.Execute("UPDATE outbound_subscriptions SET priority = ?, updated_at = ? WHERE id = ?", place,
                        write.Now, moved));
    ++place;
  }
  return {};
}

Result<bool> StoreFetchedOutbounds(Write& write, const OutboundSubscription& fetched,
                                   const std::string& url) {
  // `url` is the address before the fetch, and fetched.Url may replace it. If the subscription was
  // edited to another address or deleted meanwhile, no row matches, and the result is dropped with
  // false.
  return TRY(write.Execute(
             "UPDATE outbound_subscriptions SET url = ?, last_fetched_outbounds = ?, "
             "link_identities = ?, link_names = ?, last_updated = ?, last_error = ?, updated_at = ? "
             "WHERE id = ? AND url = ?",
             fetched.Url, fetched.LastFetchedOutbounds, fetched.LinkIdentities, fetched.LinkNames,
             fetched.LastUpdated, fetched.LastError, write.Now, fetched.Id, url)) > 0;
}

Result<bool> StoreFetchError(Write& write, std::int64_t id, const std::string& url,
                             const std::string& error) {
  // last_updated stays as it was, so a subscription that was due is still due and gets tried
  // again. The outbounds fetched earlier are kept, too.
  return TRY(write.Execute(
             "UPDATE outbound_subscriptions SET last_error = ?, updated_at = ? WHERE id = ? AND url = ?",
             error, write.Now, id, url)) > 0;
}

}  // namespace store
