/*
 * Tells a node the calendar and remembers what it was told, so that the same isn't sent at each
 * run. Tell enters it in told_ only after the node has answered and a changed answer has been
 * stored. So after a failure at any step, the next call tries again. The lock is held just for
 * looking into told_, not during the request.
 */
#include "nodes/sync/told_calendars.h"

#include "base/time/time.h"
#include "nodes/selection.h"
#include "store/nodes/rows.h"
#include "store/nodes/seen.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

// A node that hears nothing for days gives the calendar up.
constexpr auto untilRepeated = 1h;

}  // namespace

Result<void> ToldCalendars::Tell(const Context& context, const Node& node, runtime::Remote& remote,
                                 std::string ownGuid, UnixMs now) {
  const auto calendars = TRY(store::Calendars::Read(database_, settings_, now));
  // The clock's lead is cut to whole minutes, so that small shifts seldom count as news: 119 s
  // becomes 60, and a negative lead 0.
  store::MasterCalendar calendar{.MasterGuid = std::move(ownGuid),
                                 .TimeZone = calendars.Main().Zone().Name(),
                                 .LeadsAll = Selection(node).IsEverything(),
                                 .ClockAheadSecs = std::max<std::int64_t>(node.ClockAheadSecs, 0) / 60 * 60,
                                 .ToldAt = now};
  if (!calendar.LeadsAll) {
    const auto led = TRY(store::SeenIdsOfStored(database_, node.Id));
    calendar.Inbounds.assign(led.begin(), led.end());
    // isNews compares the lists element by element, so equal ids must come in equal order.
    std::ranges::sort(calendar.Inbounds);
  }
  if (!isNews(node.Id, calendar)) return {};
  const auto kept = remote.TellCalendar(context, calendar);
  const bool isOlder = !kept && kept.error().Is(runtime::NodeLacksRoute);
  if (!kept && !isOlder) return tl::unexpected(kept.error());
  // A node without the route counts as one with another calendar, not as a failure.
  const bool isOther = isOlder || *kept != calendar.TimeZone;
  if (isOther != node.HasOtherCalendar)
    TRY(writer_.Run([&](store::Write& write) { return store::NoteCalendar(write, node.Id, isOther); }));
  const LockGuard lock(mutex_);
  told_[node.Id] = std::move(calendar);
  return {};
}

bool ToldCalendars::isNews(std::int64_t nodeId, const store::MasterCalendar& calendar) const {
  const LockGuard lock(mutex_);
  const auto told = told_.find(nodeId);
  if (told == told_.end() || !IsRecent(calendar.ToldAt, told->second.ToldAt, untilRepeated)) return true;
  store::MasterCalendar last = told->second;
  // ToldAt differs from call to call, so it is made equal before the rest is compared.
  last.ToldAt = calendar.ToldAt;
  return last != calendar;
}

void ToldCalendars::Forget() {
  const LockGuard lock(mutex_);
  told_.clear();
}

}  // namespace nodes
