// Each searcher is idle or tries all secrets on one question. Questions wait only while all searchers work.
// One that was cancelled stays where it is until its turn comes, and is then skipped.
#include "servers/mtproto/proxy/finder.h"

#include <sys/resource.h>

namespace servers::mtproto {
namespace {

constexpr int lowPriority = 10;  // a tenth of what the proxy's loop gets, if both want the same processor
constexpr unsigned mostSearchers = 4;
constexpr std::size_t mostWaiting = 1000;

// Then a stranger is led to the site, which never keeps anybody waiting for long, and an app tries again.
constexpr std::chrono::seconds longestWait(3);

// Behind the address of a provider there may be thousands of clients.
constexpr net::HandshakeRates rates{
    .Calm = {.PerSecond = 20, .Burst = 100},
    .Source = {.PerSecond = 20, .Burst = 100},
    .Total = {.PerSecond = 1000, .Burst = 1000},
};

}  // namespace

Finder::Finder(net::Loop& loop, Clients& clients) : loop_(loop), clients_(clients), limiter_(rates) {}

Result<std::unique_ptr<Finder>> Finder::Start(net::Loop& loop, Clients& clients) {
  std::unique_ptr<Finder> finder(new Finder(loop, clients));
  const unsigned searchers = std::clamp(std::thread::hardware_concurrency() / 2, 1U, mostSearchers);
  while (finder->searchers_.size() < searchers) {
    auto searcher = TRY(net::Loop::Start("mtproto-search"));
    searcher->Post([] { ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), lowPriority); });
    finder->idle_.push_back(searcher.get());
    finder->searchers_.push_back(std::move(searcher));
  }
  return finder;
}

std::shared_ptr<Finder::Question> Finder::Ask(Hello hello, const net::Ip& address, Found found) {
  const net::Moment now = net::Now();
  if (limiter_.CountAndCheckLoad(now) && !limiter_.Admit(address, now)) return nullptr;
  turnAwayOldest(now);
  const auto question = std::make_shared<Question>(std::move(hello), address, now, std::move(found));
  waiting_.push_back(question);
  answerNext();
  return question;
}

void Finder::turnAwayOldest(net::Moment now) {
  while (!waiting_.empty()) {
    const auto oldest = waiting_.front().lock();
    if (oldest && now < oldest->Asked + longestWait && waiting_.size() < mostWaiting) return;
    waiting_.pop_front();
    if (oldest) oldest->Found({});
  }
}

// The newest is first: when more ask than can be answered, the oldest apps are about to give up anyway.
void Finder::answerNext() {
  turnAwayOldest(net::Now());
  while (!idle_.empty() && !waiting_.empty()) {
    const auto question = waiting_.back().lock();
    waiting_.pop_back();
    if (!question) continue;
    net::Loop& searcher = *idle_.back();
    idle_.pop_back();
    answer(question, searcher);
  }
}

void Finder::answer(const std::shared_ptr<Question>& question, net::Loop& searcher) {
  struct Search {
    mtproto::Hello Hello;
    std::vector<ClientPtr> Near;
    Clients::Snapshot All;
    ClientPtr Client;
  };
  const std::string& domain = question->Hello.Domain;
  auto search = std::make_shared<Search>(question->Hello, clients_.AllFrom(question->Address, domain),
                                         clients_.With(domain));
  searcher.Post([this, &searcher, search = std::move(search), asked = std::weak_ptr(question),
                 life = std::weak_ptr(life_)]() mutable {
    search->Client = Recognize(search->Hello, search->Near);
    if (!search->Client) search->Client = Recognize(search->Hello, *search->All);
    loop_.Post(
        [this, &searcher, search = std::move(search), asked = std::move(asked), life = std::move(life)] {
          if (life.expired()) return;
          idle_.push_back(&searcher);
          if (const auto question = asked.lock()) question->Found(search->Client);
          answerNext();
        });
  });
}

}  // namespace servers::mtproto
