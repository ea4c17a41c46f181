/*
 * Keeps alerts in a queue for each recipient until they are sent, dropped or too old. Post appends
 * one and starts a worker if none serves the queue; the worker runs take, send_ and then settle or
 * giveUp. The mutex guards the queues and the tasks but is not held while sending, so a slow
 * server blocks neither Post nor other recipients. Store saves what is left, and Load puts it back
 * into the queues.
 */
#include "notify/outbox.h"

#include <cassert>
#include <filesystem>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/time/time.h"

namespace notify {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestQueue = 256;
// Counted from Since, which Load sets back by the time an alert had already waited.
constexpr auto longestLife = 6h;
constexpr auto firstPause = 1s;
constexpr auto longestPause = 2min;
constexpr auto lookAgain = 1s;  // whether something is due

// So many of one occasion come one by one. Then a minute passes until the next, and each time twice as long,
// until there has been none for a while.
constexpr int mostSingles = 5;
constexpr auto firstGathering = 1min;
constexpr int mostDoublings = 5;
constexpr auto quietTime = 1h;

constexpr std::size_t mostNames = 10;

// Logins are exempt from pacing and gathering, so each one is sent on its own.
bool isLogin(const Alert& alert) {
  return alert.About == Occasion::Login || alert.About == Occasion::FailedLogin;
}

// Returns the last of them, with the names of all.
template <class Letter>
Letter combine(const std::vector<Letter>& alerts) {
  // Everything but the facts comes from the last alert, Since included, so the combined one ages
  // like it.
  Letter all = alerts.back();
  const auto subject = SubjectOf(all);
  if (!subject || alerts.size() == 1) return all;
  std::vector<std::string> names;
  for (const Alert& alert : alerts)
    if (const std::string name = ValueOf(alert, *subject); !std::ranges::count(names, name))
      names.push_back(name);
  // If all share one name, the last alert keeps its other facts. With several names they are
  // dropped, as they would hold for one of them only.
  if (names.size() == 1) return all;
  // With 13 names this is 3: ten are listed, followed by " (+3)".
  const std::size_t unnamed = names.size() - std::min(names.size(), mostNames);
  names.resize(names.size() - unnamed);
  all.Facts = {{*subject, Join(names, ", ") + (unnamed ? fmt::format(" (+{})", unnamed) : "")}};
  return all;
}

struct StoredFact {
  std::int64_t What = 0;
  std::string Value;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&StoredFact::What>("what"), Key<&StoredFact::Value>("value")};
    return fields;
  }
};

// Waited is a span and not a moment, so time in which the program is off doesn't count towards
// longestLife. Channel, About and What are stored as the numbers of their enums, so renumbering
// those changes what a stored file means.
struct StoredAlert {
  std::int64_t Channel = 0;
  std::string Address;
  std::int64_t About = 0;
  std::vector<StoredFact> Facts;
  UnixMs Time = 0;
  UnixMs Waited = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&StoredAlert::Channel>("channel"), Key<&StoredAlert::Address>("address"),
        Key<&StoredAlert::About>("about"),     Nested<&StoredAlert::Facts>("facts"),
        Key<&StoredAlert::Time>("time"),       Key<&StoredAlert::Waited>("waited")};
    return fields;
  }
};

StoredAlert toStore(const Addressee& to, const Alert& alert, UnixMs waited) {
  StoredAlert stored{
      static_cast<int>(to.Channel), to.Address, static_cast<int>(alert.About), {}, alert.Time, waited};
  for (const auto& [what, value] : alert.Facts) stored.Facts.push_back({static_cast<int>(what), value});
  return stored;
}

Alert fromStored(const StoredAlert& stored) {
  Alert alert{.About = static_cast<Occasion>(stored.About), .Time = stored.Time};
  for (const auto& [what, value] : stored.Facts) alert.Facts[static_cast<Fact>(what)] = value;
  return alert;
}

}  // namespace

// An alert waits in its recipient's queue until his worker takes it. While it is under way the queue keeps a
// copy, for Store, and afterwards it is put back unless it has arrived. Between Begin and End, each queue in
// which something waits has one worker.

void Outbox::Begin(Send send) {
  const LockGuard lock(mutex_);
  assert(!tasks_);
  send_ = std::move(send);
  tasks_ = std::make_unique<Tasks>();
  // Alerts posted or loaded before Begin have no worker yet. It can start only now that send_ and
  // tasks_ are set.
  for (auto& [to, queue] : queues_) startWorker(to, queue);
}

void Outbox::End() {
  std::unique_ptr<Tasks> tasks;
  {
    const LockGuard lock(mutex_);
    // Once tasks_ is empty, startWorker starts nothing more. The tasks are destroyed after the
    // lock is released, because workers need the mutex to finish.
    tasks.swap(tasks_);
  }
  tasks.reset();
}

void Outbox::Post(const Addressee& to, Alert alert) { post(to, {std::move(alert), clock_()}); }

void Outbox::post(const Addressee& to, Letter letter) {
  const LockGuard lock(mutex_);
  Queue& queue = queues_[to];
  queue.Waiting.push_back(std::move(letter));
  // Checked after the new alert is in, so it may itself be the one to go.
  if (queue.Waiting.size() > longestQueue) drop(to, queue.Waiting);
  startWorker(to, queue);
}

void Outbox::drop(const Addressee& to, std::deque<Letter>& waiting) {
  // Searches from the back for the newest alert by a stranger, so that a flood of those can't push
  // out the others. Only without one does the oldest go.
  auto alert = std::find_if(waiting.rbegin(), waiting.rend(), std::mem_fn(&Alert::IsByStranger));
  if (alert == waiting.rend()) {
    logger::Warning("too many alerts wait for {}, the oldest is dropped", to.Address);
    waiting.pop_front();
  } else {
    // The base of a reverse iterator lies one behind its element, hence std::prev.
    waiting.erase(std::prev(alert.base()));
  }
}

void Outbox::startWorker(const Addressee& to, Queue& queue) {
  if (!tasks_ || queue.IsServed || queue.Waiting.empty()) return;
  // The lambda copies the addressee, since the worker outlives this call. If Start returns false,
  // the next post tries again.
  queue.IsServed = tasks_->Start("alerts", [this, to](const Context& context) { serve(context, to); });
}

void Outbox::serve(const Context& context, const Addressee& to) {
  std::chrono::milliseconds pause = firstPause;
  for (;;) {
    {
      const LockGuard lock(mutex_);
      // Finding the queue empty and clearing IsServed happen under one lock. A Post is thus either
      // seen by this worker or starts a new one; otherwise its alert could lie there unserved.
      if (isDone(context, queues_[to])) return;
    }
    auto alert = take(to);
    // Something waits but its pace doesn't allow it yet, or all of it was too old. In the latter
    // case the next round ends the worker.
    if (!alert) {
      sleep_(context, lookAgain);
      continue;
    }
    const auto sent = send_(context, to, *alert);
    if (!sent && (sent.error().Is(InVain) || sent.error().Is(Unwanted))) {
      giveUp(to, sent.error());
      continue;
    }
    settle(to, *std::move(alert), sent.has_value());
    if (sent) {
      pause = firstPause;
      continue;
    }
    // Warns only at the first failure in a row, and not when End has interrupted the sending.
    if (pause == firstPause && !context.Ended())
      logger::Warning("an alert for {} is sent again later: {}", to.Address, sent.error().Text);
    sleep_(context, pause);
    // Failures in a row wait 1, 2, 4, 8, 16, 32 and 64 s, then 120 s each time.
    pause = std::min<std::chrono::milliseconds>(2 * pause, longestPause);
  }
}

bool Outbox::isDone(const Context& context, Queue& queue) {
  if (!context.Ended() && !queue.Waiting.empty()) return false;
  queue.IsServed = false;
  return true;
}

// Returns what is due, if anything is.
std::optional<Outbox::Letter> Outbox::take(const Addressee& to) {
  const LockGuard lock(mutex_);
  Queue& queue = queues_[to];
  giveUpOld(to, queue);
  const UnixMs now = clock_();
  // Takes the first alert that is due, not the first of all, so an occasion that must wait holds
  // up no other.
  const auto next = std::ranges::find_if(queue.Waiting, [&](const Alert& alert) {
    return isLogin(alert) || IsDue(now, queue.Paces[alert.About].Next, quietTime);
  });
  if (next == queue.Waiting.end()) return std::nullopt;
  // Copies the occasion, because erasing moves the elements that `next` points into.
  const auto isAlike = [about = next->About](const Alert& alert) { return alert.About == about; };
  // Three alike that wait after one was sent go singly. Six that wait at once are combined, even
  // if none was sent before.
  const bool isOne = isLogin(*next) || (queue.Paces[next->About].Sent < mostSingles &&
                                        std::ranges::count_if(queue.Waiting, isAlike) <= mostSingles);
  if (isOne) {
    queue.UnderWay = std::move(*next);
    queue.Waiting.erase(next);
    return queue.UnderWay;
  }
  std::vector<Letter> alike;
  std::ranges::copy_if(queue.Waiting, std::back_inserter(alike), isAlike);
  std::erase_if(queue.Waiting, isAlike);
  // From here on they are one letter. If sending fails, the combined one is put back, not its
  // parts.
  queue.UnderWay = combine(alike);
  return queue.UnderWay;
}

void Outbox::giveUpOld(const Addressee& to, Queue& queue) const {
  const UnixMs now = clock_();
  const auto dropped = std::erase_if(
      queue.Waiting, [&](const Letter& letter) { return !IsRecent(now, letter.Since, longestLife); });
  if (dropped) logger::Warning("{} alerts for {} have not arrived for hours", dropped, to.Address);
}

void Outbox::settle(const Addressee& to, Letter letter, bool hasArrived) {
  const LockGuard lock(mutex_);
  Queue& queue = queues_[to];
  queue.UnderWay.reset();
  // Last, so that one which can't be sent as it is holds up no other.
  if (!hasArrived) return queue.Waiting.push_back(std::move(letter));
  const UnixMs now = clock_();
  Pace& pace = queue.Paces[letter.About];
  // After an hour without an arrival the count starts anew.
  if (!IsRecent(now, pace.Last, quietTime)) pace = {};
  pace.Last = now;
  if (++pace.Sent < mostSingles) return;
  // The fifth arrival sets a wait of 1 min, the sixth 2 min, the tenth 32 min, and it stays at
  // that. The cap also keeps the shift small.
  const std::chrono::milliseconds wait =
      firstGathering * (1 << std::min(pace.Sent - mostSingles, mostDoublings));
  pace.Next = now + wait.count();
}

void Outbox::giveUp(const Addressee& to, const Error& refusal) {
  const LockGuard lock(mutex_);
  Queue& queue = queues_[to];
  queue.UnderWay.reset();
  // Unwanted concerns this alert alone. Any other refusal that gets here is final for the
  // recipient or the login, so trying the rest would be in vain.
  if (refusal.Is(Unwanted)) {
    logger::Warning("an alert for {} is dropped: {}", to.Address, refusal.Text);
    return;
  }
  logger::Warning("{} alerts for {} are dropped: {}", queue.Waiting.size() + 1, to.Address, refusal.Text);
  queue.Waiting.clear();
}

Result<void> Outbox::Store(const std::string& path) const {
  std::vector<StoredAlert> alerts;
  {
    const LockGuard lock(mutex_);
    for (const auto& [to, queue] : queues_) {
      const auto add = [&, &to = to](const Letter& letter) {
        alerts.push_back(toStore(to, letter, clock_() - letter.Since));
      };
      // It may not have arrived yet, so it is saved too: rather sent twice than lost.
      if (queue.UnderWay) add(*queue.UnderWay);
      std::ranges::for_each(queue.Waiting, add);
    }
  }
  // Written after the lock is released, and readable by the owner only.
  if (!alerts.empty()) return WriteFile(path, ToJson(alerts).Text, 0600);
  std::error_code error;
  // Without this, an older file would bring back its alerts at the next Load. That there is none
  // is no error.
  std::filesystem::remove(path, error);
  return {};
}

Result<void> Outbox::Load(const std::string& path) {
  const auto text = ReadFile(path);
  if (!text) return text.error().Is(FileMissing) ? Result<void>() : tl::unexpected(text.error());
  std::error_code error;
  // Removed before it is parsed, so no alert is loaded twice and a broken file fails only once.
  std::filesystem::remove(path, error);
  // Each alert resumes its age: one that had waited 2 h has 4 h left. If Begin has not run yet,
  // post only queues it.
  for (const StoredAlert& stored : TRY(ListFromJson<StoredAlert>(*text)))
    if (std::cmp_less(stored.About, Occasions))  // a newer panel may know more
      post({static_cast<Channel>(stored.Channel), stored.Address},
           {fromStored(stored), clock_() - stored.Waited});
  return {};
}

}  // namespace notify
