#include "notify/telegram/memory/broadcast_runner.h"

#include "base/logging/logger.h"
#include "base/threads/guarded.h"
#include "base/threads/parallel.h"
#include "base/time/duration.h"
#include "notify/telegram/chat/limits.h"
#include "notify/telegram/chat/serving.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::seconds patienceWithOne(30);  // while others wait
constexpr std::chrono::seconds progressPatience(3);
constexpr std::chrono::seconds lastWord(3);  // when the process ends
constexpr UnixMs progressTime = 3'000;
constexpr int progressStep = 25;
constexpr int callsAtOnce = 16;  // as many as it takes for the pace, however far away Telegram is

std::int64_t sizeOf(const std::vector<std::int64_t>& list) { return std::ssize(list); }

class Delivery {
 public:
  // `life` ends with the process, and `wish` when the broadcast is cancelled. `settle` ends the time for that
  // and returns whether it was.
  Delivery(const Context& life, const Context& wish, std::function<bool()> settle, const Broadcast& broadcast)
      : life_(life), wish_(wish), settle_(std::move(settle)), broadcast_(broadcast), api_(*broadcast.Api) {}

  // Does all but showing the summary.
  void Run() {
    const UnixMs begin = broadcast_.Clock();
    deliverToAll();
    const bool isCancelled = settle_();
    const std::chrono::seconds time((broadcast_.Clock() - begin + 500) / 1000);
    const Tally tally = tally_.Get();
    summary_ = summarize(tally, isCancelled, time);
    if (isCancelled) takeBack(tally);
    for (const std::int64_t message : broadcast_.Messages) remove(broadcast_.Chat, message);
    logger::Info("broadcast finished: delivered {} failed {} skipped {} elapsed {}", sizeOf(tally.Delivered),
                 tally.Failed, skipped(tally), FormatDuration(time));
  }

  void ShowSummary() const {
    if (summary_.IsEmpty()) return;
    const Context context = life_.Ended() ? Context().WithTimeout(lastWord) : life_;
    const ButtonRows hide{{broadcast_.Texts.MakeButton("tgbot.buttons.hide", "hide")}};
    const auto edited = api_.EditText(context, broadcast_.Chat, broadcast_.Card, summary_, hide);
    if (edited || edited.error().Is(NothingModified) || context.Ended()) return;
    logger::Warning("broadcast: progress card edit failed: {}", edited.error().Text);
    logger::WarnIfFailed(api_.SendMessage(context, broadcast_.Chat, summary_, hide),
                         "Error sending telegram message");
  }

 private:
  struct Tally {
    std::int64_t Handled = 0;
    UnixMs Shown = 0;
    std::vector<std::int64_t> Delivered;
    std::vector<std::vector<std::int64_t>> Copies;  // for each of Delivered
    std::int64_t Failed = 0;
    std::int64_t Unreachable = 0;
  };

  void deliverToAll() {
    showProgress(0);
    tally_.Set({.Shown = broadcast_.Clock()});
    std::deque<std::int64_t> waiting(broadcast_.Recipients.begin(), broadcast_.Recipients.end());
    const auto deliver = [&](const Recipient& to) -> Result<void> {
      awaitTurn();
      TRY(deliverTo(to));
      if (const std::int64_t handled = countHandled()) showProgress(handled);
      return {};
    };
    ServeAll(wish_, waiting, deliver, callsAtOnce);
  }

  void awaitTurn() {
    UniqueLock turn(turn_);
    goesOn_.wait(turn, [this] { return refused_ == 0; });
    api_.Pause(wish_, TimePerMessage * sizeOf(broadcast_.Messages));
  }

  // The others wait, too, as Telegram may mean the whole bot.
  bool waitWithAll(const Context& patience, std::chrono::seconds time) {
    if (time > patience.Remaining()) return false;
    ++refused_;
    const bool mayGoOn = api_.Pause(patience, time);
    {
      const LockGuard turn(turn_);
      --refused_;
    }
    goesOn_.notify_all();
    if (mayGoOn) awaitTurn();
    return mayGoOn;
  }

  // Returns how many recipients are done if it is time to show that, or 0.
  std::int64_t countHandled() {
    const auto tally = tally_.Lock();
    const UnixMs now = broadcast_.Clock();
    if (++tally->Handled % progressStep != 0 && now - tally->Shown < progressTime) return 0;
    tally->Shown = now;
    return tally->Handled;
  }

  // Fails if the recipient can be served later.
  Result<void> deliverTo(const Recipient& to) {
    const std::int64_t recipient = to.Chat;
    const bool mayBeLate = to.Patience == Patience::Client;
    const Context patience = mayBeLate ? wish_.WithTimeout(patienceWithOne) : wish_;
    const ButtonRows hide{{broadcast_.Texts.MakeButton("tgbot.buttons.hide", "hide")}};
    const auto wait = [&](std::chrono::seconds time) { return waitWithAll(patience, time); };
    auto copies = api_.Copy(life_, wait, recipient, broadcast_.Chat, broadcast_.Messages, hide);
    if (!copies && mayBeLate && copies.error().Is(MustWait)) return tl::unexpected(copies.error());
    if (copies && copies->size() > 1)
      for (const std::int64_t message : *copies) (void)api_.EditButtons(wish_, recipient, message, hide);
    const auto tally = tally_.Lock();
    if (copies) {
      tally->Delivered.push_back(recipient);
      tally->Copies.push_back(*std::move(copies));
    } else if (copies.error().Is(UserUnreachable)) {
      logger::Debug("broadcast: chat {} cannot receive bot messages: {}", recipient, copies.error().Text);
      ++tally->Unreachable;
    } else if (!wish_.Ended()) {
      logger::Warning("broadcast: chat {} not delivered: {}", recipient, copies.error().Text);
      ++tally->Failed;
    }
    return {};
  }

  void takeBack(const Tally& tally) {
    std::atomic<std::int64_t> left = 0;
    RunParallel(tally.Copies.size(), callsAtOnce, [&](std::size_t i) {
      if (life_.Ended()) left += sizeOf(tally.Copies[i]);
      else
        for (const std::int64_t copy : tally.Copies[i]) remove(tally.Delivered[i], copy);
    });
    if (left > 0)
      summary_ +=
          broadcast_.Texts("tgbot.messages.broadcastNotTakenBack", {{"Count", std::to_string(left.load())}});
  }

  void remove(std::int64_t chat, std::int64_t message) {
    const auto deleted = api_.Delete(life_, chat, message);
    if (!deleted) logger::Debug("Cannot delete a message: {}", deleted.error().Text);
  }

  // Progress that Telegram doesn't take at once is not worth a wait.
  void showProgress(std::int64_t handled) {
    const auto [sent, failed] = [this] {
      const auto tally = tally_.Lock();
      return std::pair(tally->Delivered.size(), tally->Failed);
    }();
    const Html text = broadcast_.Texts("tgbot.messages.broadcastProgress",
                                       {{"Done", std::to_string(handled)},
                                        {"Total", std::to_string(broadcast_.Recipients.size())},
                                        {"Sent", std::to_string(sent)},
                                        {"Failed", std::to_string(failed)}});
    (void)api_.EditText(wish_.WithTimeout(progressPatience), broadcast_.Chat, broadcast_.Card, text,
                        CancelBroadcastButton(broadcast_.Texts));
  }

  Html summarize(const Tally& tally, bool isCancelled, std::chrono::seconds time) const {
    const Html text = broadcast_.Texts(
        isCancelled ? "tgbot.messages.broadcastCanceled" : "tgbot.messages.broadcastFinished",
        {{"Total", std::to_string(broadcast_.Recipients.size())},
         {"Sent", std::to_string(tally.Delivered.size())},
         {"Failed", std::to_string(tally.Failed)},
         {"Skipped", std::to_string(skipped(tally))},
         {"Time", FormatDuration(time)}});
    if (tally.Unreachable == 0) return text;
    return text + broadcast_.Texts("tgbot.messages.broadcastUnreachable",
                                   {{"Count", std::to_string(tally.Unreachable)}});
  }

  // Returns how many recipients got no copy, without failures, but with those who can't be reached.
  std::int64_t skipped(const Tally& tally) const {
    return sizeOf(broadcast_.Recipients) - sizeOf(tally.Delivered) - tally.Failed;
  }

  const Context& life_;
  const Context& wish_;
  const std::function<bool()> settle_;
  const Broadcast& broadcast_;
  const BotApi& api_;
  Mutex turn_;  // held for the time between two beginnings
  std::condition_variable goesOn_;
  std::atomic<int> refused_ = 0;
  Guarded<Tally> tally_;
  Html summary_;
};

}  // namespace

// A broadcast runs while `chat_` is set. Until it is settled, it can be cancelled: `delivery_` ends, and what
// was delivered is taken back. Whether it was cancelled is decided in one moment, by settle, so whoever got
// true from Cancel can rely on it.

bool BroadcastRunner::Start(Broadcast broadcast) {
  const LockGuard lock(mutex_);
  if (chat_ != 0) return false;
  const std::int64_t chat = broadcast.Chat;
  delivery_ = tasks_.Life().WithCancel();
  isSettled_ = false;
  const bool runs = tasks_.Start(
      "tgbot-broadcast", [this, wish = delivery_, broadcast = std::move(broadcast)](const Context& life) {
        Delivery delivery(
            life, wish, [this] { return settle(); }, broadcast);
        RunGuarded("tgbot-broadcast", [&] { delivery.Run(); });
        {
          const LockGuard done(mutex_);
          chat_ = 0;  // whoever reads the summary may start the next one
        }
        idle_.notify_all();
        delivery.ShowSummary();
      });
  if (runs) chat_ = chat;
  return runs;
}

bool BroadcastRunner::settle() {
  const LockGuard lock(mutex_);
  isSettled_ = true;
  return delivery_.Ended();
}

bool BroadcastRunner::IsRunning() const {
  const LockGuard lock(mutex_);
  return chat_ != 0;
}

bool BroadcastRunner::Cancel(std::int64_t chat) {
  const LockGuard lock(mutex_);
  if (chat_ == 0 || chat_ != chat || isSettled_) return false;
  delivery_.Cancel();
  return true;
}

void BroadcastRunner::CancelAny() {
  const LockGuard lock(mutex_);
  if (chat_ != 0) delivery_.Cancel();
}

void BroadcastRunner::End(std::chrono::milliseconds patience) {
  {
    UniqueLock lock(mutex_);
    if (chat_ != 0) delivery_.Cancel();
    idle_.wait_for(lock, patience, [&]() REQUIRES(mutex_) { return chat_ == 0; });
  }
  tasks_.Stop();
}

ButtonRows CancelBroadcastButton(const Texts& texts) {
  return {{texts.MakeButton("tgbot.buttons.cancel", "broadcast_cancel")}};
}

}  // namespace notify::telegram
