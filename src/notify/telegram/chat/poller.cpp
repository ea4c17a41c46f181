#include "notify/telegram/chat/poller.h"

#include "base/logging/logger.h"

namespace notify::telegram {
namespace {

using Time = std::chrono::steady_clock::time_point;

constexpr std::chrono::seconds pollTime(20);
constexpr std::chrono::seconds firstPause(1);
constexpr std::chrono::seconds longestPollPause(30);
constexpr std::chrono::seconds worthTelling(4);  // the pause after some failures in a row

// After this time a poll has reached Telegram.
constexpr std::chrono::seconds delivery(1);

Time now() { return std::chrono::steady_clock::now(); }

}  // namespace

// The time without updates because of failures.
class Poller::Silence {
 public:
  // Returns how long to wait before the next try.
  std::chrono::seconds Add(const Error& error) {
    // How a connection fails is told in many ways, which are no news.
    if (reason_.empty() || (!error.Is(NoAnswer) && error.Text != reason_)) {
      logger::Warning("telegram: can't receive updates: {}", error.Text);
      reason_ = error.Text;
    }
    const auto pause = pause_;
    pause_ = std::min(pause_ * 2, longestPollPause);
    return pause;
  }
  void End() {
    if (!reason_.empty()) logger::Info("telegram: receiving updates again");
    *this = {};
  }

 private:
  std::string reason_;
  std::chrono::seconds pause_ = firstPause;
};

Poller::Poller(const BotApi& api, Inbox& inbox, std::function<void(Update)> handler)
    : api_(api), inbox_(inbox), handler_(std::move(handler)) {
  inbox_.Conflict.Set("");
  inbox_.Silence.Set("");
  tasks_.Start("telegram-poller", [this](const Context& life) { run(life); });
}

Poller::~Poller() { tasks_.Stop(); }

void Poller::run(const Context& life) {
  for (Silence silence; !life.Ended();) {
    const Time begin = now();
    auto updates = api_.GetUpdates(life, inbox_.Next.Get(), pollTime);
    // Each poll confirms what came before it, also one that is broken off while Telegram holds it.
    if (updates || (life.Ended() && now() - begin > delivery)) isConfirmed_ = true;
    if (updates) {
      silence.End();
      inbox_.Conflict.Set("");
      inbox_.Silence.Set("");
      const bool isHeld = now() - begin >= firstPause || !updates->List.empty();
      handle(std::move(*updates));
      if (!isHeld) api_.Pause(life, firstPause);
    } else if (!life.Ended()) {
      if (updates.error().Is(AnotherPoller)) inbox_.Conflict.Set(updates.error().Text);
      const auto pause = silence.Add(updates.error());
      if (pause >= worthTelling) inbox_.Silence.Set(updates.error().Text);
      api_.Pause(life, pause);
    }
  }
  // What isn't confirmed comes again after the next start of the process, and would be carried out twice.
  if (!isConfirmed_)
    (void)api_.GetUpdates(Context().WithTimeout(delivery), inbox_.Next.Get(), std::chrono::seconds(0));
}

void Poller::handle(Updates updates) {
  if (updates.Next != inbox_.Next.Get()) isConfirmed_ = false;
  inbox_.Next.Set(updates.Next);
  for (Update& update : updates.List) RunGuarded("telegram update", [&] { handler_(std::move(update)); });
}

}  // namespace notify::telegram
