// A run is one change with a key. It stands among its caller's `Runs` from the first request on. If its
// answer is to be kept, it stays there and in `Kept`. Otherwise it is gone once it has ended, and the next
// request with that key begins another. Whoever waits for a run holds it, and gets the answer that it leaves,
// or begins another, too.
//
// Answers end with the process, which may be killed before it has sent one. So the write that makes a change
// also leaves a receipt in the database, and a run that finds it changes nothing.
//
// Strangers can't fill the memory, as no answer that they get is kept.
#include "api/frame/repeats.h"

#include <numeric>

#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "store/condition.h"
#include "store/panel/made_changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr std::size_t mostKept = 32 << 20;  // bytes, of all callers together
constexpr std::size_t longestAnswer = 1 << 20;
constexpr std::size_t usualSize = 1000;  // of a run, without its key and the body of its answer
constexpr std::size_t usualBody = 1 << 20;  // of a request

// Returns "" if the caller shows nothing by which he could be known again.
std::string callerOf(const web::Request& request) {
  const std::string_view token = request.GetHeader("Authorization");
  const std::string_view session = request.GetHeader("X-CSRF-Token");
  return token.empty() && session.empty() ? "" : Sha256(fmt::format("{}\n{}", token, session));
}

// Reads a body of usual size. A request counts as begun only then, as its line may have died on the way, and
// its repeats would wait for it. Strangers are refused before their body is read.
Result<void> awaitBody(const Services& panel, web::Request& request) {
  if (!request.Incoming || !Authenticate(panel, request).value_or(std::nullopt)) return {};
  while (request.Incoming && request.Body.size() < usualBody) {
    const std::string piece = TRY(request.Incoming->ReadSome());
    if (piece.empty()) request.Incoming = nullptr;
    request.Body += piece;
  }
  return {};
}

// What a request asks for, without its body, which is added as it is read.
Sha256Sum sumOf(const web::Request& request) {
  Sha256Sum sum;
  sum.Add(fmt::format("{} {}\n", request.Method, request.Target));
  return sum;
}

struct Question {
  std::string Digest;
  std::size_t BodySize = 0;  // as much as was read
  bool IsWhole = false;
};

// Notes what a handler reads of a body.
class WatchedBody final : public web::BodyReader {
 public:
  explicit WatchedBody(const web::Request& request)
      : rest_(request.Incoming), sum_(sumOf(request)), isWhole_(!rest_) {
    note(request.Body);
  }

  Result<std::string> ReadSome() override {
    std::string piece = TRY(rest_->ReadSome());
    if (piece.empty()) isWhole_ = true;
    note(piece);
    return piece;
  }

  Question AsRead() { return {std::move(sum_).Digest(), size_, isWhole_}; }

 private:
  void note(std::string_view piece) {
    sum_.Add(piece);
    size_ += piece.size();
  }

  const std::shared_ptr<web::BodyReader> rest_;
  Sha256Sum sum_;
  std::size_t size_ = 0;
  bool isWhole_;
};

// Reads the whole body, since a browser shows no answer until it has sent that.
bool asksFor(const Question& question, web::Request& request) {
  Sha256Sum sum = sumOf(request);
  std::size_t size = 0;
  for (auto piece = request.ReadSome(); piece && !piece->empty(); piece = request.ReadSome()) {
    if (size < question.BodySize) sum.Add(std::string_view(*piece).substr(0, question.BodySize - size));
    size += piece->size();
  }
  const bool isLonger = question.IsWhole && size > question.BodySize;
  return !isLonger && std::move(sum).Digest() == question.Digest;
}

web::Response refuseOtherRequest() {
  return {.Status = 422,
          .Body = R"({"msg":"this Idempotency-Key came with another request before","success":false})"};
}

web::Response sayItIsMade(const Services& panel, const web::Request& request) {
  web::Response gone = Envelope(false, Translate(panel, request, "doneBefore"));
  gone.Status = 410;
  gone.Headers.push_back({"Idempotent-Replayed", "true"});
  return gone;
}

web::Response sayItIsAtWork(const Services& panel, const web::Request& request) {
  web::Response later = Envelope(false, Translate(panel, request, "stillAtWork"));
  later.Status = 503;
  later.Headers.push_back({"Retry-After", "5"});
  return later;
}

// Returns nullopt for a body that is still arriving. Nobody can guess a password in the request from its
// digest, as the key and the caller's secrets are in it, too.
std::optional<store::Receipt> receiptOf(const std::string& caller, std::string_view key,
                                        const web::Request& request) {
  if (request.Incoming) return {};
  Sha256Sum sum = sumOf(request);
  sum.Add(request.Body);
  const std::string name = fmt::format("{}\n{}", caller, key);
  return store::Receipt{Sha256Hex(name), Sha256Hex(fmt::format("{}\n{}", name, std::move(sum).Digest()))};
}

void withdraw(const Services& panel, const store::Receipt& receipt) {
  const auto done =
      panel.Storage.Writer.Run([&](store::Write& write) { return store::ForgetMade(write, receipt); });
  logger::WarnIfFailed(done, "whoever repeats a refused change is told that it is made");
}

// Makes the change unless an earlier process has made it. A refused one may be tried again.
web::Response makeOnce(const Services& panel, const std::optional<store::Receipt>& receipt,
                       web::Request& request, const web::Handler& next) {
  if (!receipt) return next(request);
  const auto made = store::FindMade(panel.Storage.Database, receipt->Key, panel.Now());
  if (!made) return DatabaseIsAway(made.error().Text);
  if (*made == receipt->Request) return sayItIsMade(panel, request);
  if (!made->empty()) return refuseOtherRequest();
  bool hasReceipt = false;
  const store::Condition leavesReceipt([&](store::Write& write) {
    write.OnCommit([&] { hasReceipt = true; });
    return store::NoteMade(write, *receipt);
  });
  web::Response response = next(request);
  if (hasReceipt && response.KeptFor.count() == 0) withdraw(panel, *receipt);
  return response;
}

}  // namespace

struct Repeats::Run {
  const Callers::iterator By;
  const std::string Key;
  bool IsAwaited = false;
  bool HasEnded = false;

  // The rest is set when it ends.
  std::function<bool(web::Request& other)> IsRepeatedBy;  // reads the whole body of the other
  std::optional<web::Response> Answer;
  UnixMs AnswerKeptUntil = 0;
  UnixMs KeptUntil = 0;  // 0: it isn't kept
};

std::size_t Repeats::sizeOf(const Run& run) {
  return usualSize + run.Key.size() + (run.Answer ? run.Answer->Body.size() : 0);
}

web::Middleware Repeats::Step(const Services& panel) {
  return [this, &panel](web::Request& request, const web::Handler& next) {
    return respond(panel, request, next);
  };
}

web::Response Repeats::respond(const Services& panel, web::Request& request, const web::Handler& next) {
  const std::string_view key = request.GetHeader("Idempotency-Key");
  const std::string caller = callerOf(request);
  if (key.empty() || caller.empty()) return next(request);
  if (const auto arrived = awaitBody(panel, request); !arrived) return Envelope(false, arrived.error().Text);
  for (;;) {
    const auto [run, isFirst] = join(panel, caller, key);
    if (isFirst) return carryOut(panel, *run, request, next);
    if (!await(*run, request)) return sayItIsAtWork(panel, request);
    if (auto answer = answerAgain(panel, *run, request)) return *std::move(answer);
  }
}

// Returns whether the caller has begun the run.
std::pair<std::shared_ptr<Repeats::Run>, bool> Repeats::join(const Services& panel, const std::string& caller,
                                                             std::string_view key) {
  const Context data = panel.Storage.Database.UntilReplaced();
  const LockGuard lock(mutex_);
  forgetAllBefore(data);
  const auto by = callers_.try_emplace(caller).first;
  std::shared_ptr<Run>& run = by->second.Runs[std::string(key)];
  const bool isFirst = !run;
  if (isFirst) run = std::make_shared<Run>(by, std::string(key));
  else run->IsAwaited = true;
  return {run, isFirst};
}

web::Response Repeats::carryOut(const Services& panel, Run& run, web::Request& request,
                                const web::Handler& next) {
  const auto receipt = receiptOf(run.By->first, run.Key, request);
  const auto body = std::make_shared<WatchedBody>(request);
  if (request.Incoming) request.Incoming = body;
  const auto finish = [&](const web::Response& response) {
    const Context data = panel.Storage.Database.UntilReplaced();
    const LockGuard lock(mutex_);
    forgetAllBefore(data);  // the answer to an import is kept with the new database
    run.IsRepeatedBy = [first = body->AsRead()](web::Request& other) { return asksFor(first, other); };
    end(run, response, request.UntilStop.Ended() || request.BodyFault);
  };
  try {
    web::Response response = makeOnce(panel, receipt, request, next);
    finish(response);
    return response;
  } catch (...) {
    finish(web::Bare(500));
    throw;
  }
}

// Where a request was cut off, its refusal may be due to that.
void Repeats::end(Run& run, const web::Response& response, bool isCutOff) {
  const bool isKept = response.KeptFor.count() > 0;
  const bool isForOthers = isKept || (run.IsAwaited && response.Status == 200 && !isCutOff);
  if (isForOthers && response.Body.size() <= longestAnswer) run.Answer = response;
  run.HasEnded = true;
  ended_.notify_all();
  if (isKept) return keep(run, response.KeptFor);
  const Callers::iterator by = run.By;
  by->second.Runs.erase(run.Key);
  if (by->second.Runs.empty()) callers_.erase(by);
}

// Where there is no room, whoever has most loses what he has kept longest, so that nobody can push out what
// others have.
void Repeats::keep(Run& run, std::chrono::milliseconds time) {
  run.AnswerKeptUntil = clock_() + time.count();
  run.KeptUntil = clock_() + std::chrono::milliseconds(Long).count();
  run.By->second.Kept.push_back(&run);
  run.By->second.Size += sizeOf(run);
  const auto size = [](const Callers::value_type& caller) { return caller.second.Size; };
  const auto all = [&]() REQUIRES(mutex_) {
    return std::accumulate(callers_.begin(), callers_.end(), std::size_t{},
                           [&](std::size_t sum, const auto& caller) { return sum + size(caller); });
  };
  while (all() > mostKept) dropEarliest(std::ranges::max_element(callers_, {}, size)->second);
}

// Returns false if the caller has gone, or too many wait already.
bool Repeats::await(Run& run, const web::Request& request) {
  const auto watch = request.Caller.OnCancel([this] {
    const LockGuard lock(mutex_);
    ended_.notify_all();
  });
  UniqueLock lock(mutex_);
  if (run.HasEnded) return true;
  const Places::Place place = waiting_.Take(run.By->first);
  if (!place) return false;
  ended_.wait(lock, [&] { return run.HasEnded || request.Caller.Ended(); });
  return run.HasEnded;
}

// Returns nullopt if the request must be carried out anew.
std::optional<web::Response> Repeats::answerAgain(const Services& panel, const Run& run,
                                                  web::Request& request) {
  UniqueLock lock(mutex_);
  std::optional<web::Response> answer = run.Answer;
  const bool isKept = run.KeptUntil != 0;
  lock.unlock();
  if (!answer && !isKept) return {};
  if (!run.IsRepeatedBy(request)) return refuseOtherRequest();
  if (!answer) return sayItIsMade(panel, request);
  if (isKept) answer->Headers.push_back({"Idempotent-Replayed", "true"});
  return answer;
}

void Repeats::Forget() {
  const LockGuard lock(mutex_);
  const UnixMs now = clock_();
  for (auto& [name, caller] : callers_) {
    while (!caller.Kept.empty() && now >= caller.Kept.front()->KeptUntil) dropEarliest(caller);
    for (Run* run : caller.Kept)
      if (now >= run->AnswerKeptUntil) dropAnswer(*run);
  }
  std::erase_if(callers_, [](const auto& caller) { return caller.second.Runs.empty(); });
}

// What was changed in a database that has been replaced may have to be changed again.
void Repeats::forgetAllBefore(const Context& data) {
  if (!data_.Ended()) return;
  for (auto& [name, caller] : callers_)
    while (!caller.Kept.empty()) dropEarliest(caller);
  data_ = data;
}

void Repeats::dropAnswer(Run& run) {
  run.By->second.Size -= sizeOf(run);
  run.Answer.reset();
  run.By->second.Size += sizeOf(run);
}

void Repeats::dropEarliest(Caller& caller) {
  const Run& run = *caller.Kept.front();
  caller.Size -= sizeOf(run);
  caller.Kept.pop_front();
  caller.Runs.erase(run.Key);
}

}  // namespace api
