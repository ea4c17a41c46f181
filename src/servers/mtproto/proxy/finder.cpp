#include "servers/mtproto/proxy/finder.h"

#include <sys/resource.h>

namespace servers::mtproto {
namespace {

constexpr int lowPriority = 10;  // a tenth of what the proxy's loop gets, if both want the same processor
constexpr std::size_t mostWaiting = 1000;  // after a restart all clients come at once

// Behind the address of a provider there may be many clients.
constexpr net::HandshakeRates rates{
    .Calm = {.PerSecond = 20, .Burst = 100},
    .Source = {.PerSecond = 2, .Burst = 10},
    .Total = {.PerSecond = 1000, .Burst = 1000},
};

}  // namespace

Finder::Finder(net::Loop& loop, const Clients& clients) : loop_(loop), clients_(clients), limiter_(rates) {}

Result<std::unique_ptr<Finder>> Finder::Start(net::Loop& loop, const Clients& clients) {
  std::unique_ptr<Finder> finder(new Finder(loop, clients));
  finder->searcher_ = TRY(net::Loop::Start("mtproto-search"));
  finder->searcher_->Post([] { ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), lowPriority); });
  return finder;
}

std::shared_ptr<Finder::Question> Finder::Ask(Hello hello, const net::Ip& address, Found found) {
  const net::Moment now = std::chrono::steady_clock::now();
  std::erase_if(waiting_, [](const auto& question) { return question.expired(); });
  if ((limiter_.CountAndCheckLoad(now) && !limiter_.Admit(address, now)) || waiting_.size() >= mostWaiting)
    return nullptr;
  const auto question = std::make_shared<Question>(std::move(hello), std::move(found));
  waiting_.push_back(question);
  answerNext();
  return question;
}

void Finder::answerNext() {
  while (!isBusy_ && !waiting_.empty()) {
    const auto question = waiting_.front().lock();
    waiting_.pop_front();
    if (question) answer(question);
  }
}

void Finder::answer(const std::shared_ptr<Question>& question) {
  isBusy_ = true;
  searcher_->Post([this, hello = question->Hello, candidates = clients_.With(question->Hello.Domain),
                   asked = std::weak_ptr(question), life = std::weak_ptr(life_)]() mutable {
    Recognized recognized = Recognize(hello, candidates);
    loop_.Post([this, recognized = std::move(recognized), asked = std::move(asked), life = std::move(life),
                candidates = std::move(candidates)] {
      if (life.expired()) return;
      isBusy_ = false;
      if (const auto question = asked.lock()) question->Found(recognized);
      answerNext();
    });
  });
}

}  // namespace servers::mtproto
