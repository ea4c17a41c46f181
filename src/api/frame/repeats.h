// Answers a repeated request like the first, so that a change whose answer got lost isn't made twice.
//
// A caller names a change in the header Idempotency-Key, and repeats it with the same key. While the first
// request is still at work, the repeat waits for it, also where nothing is changed. The first is the one
// whose body has arrived first, unless that is longer than 1 MiB. A key counts for its caller only: for
// whoever shows the same API token, or the CSRF token of the same session. Neither need be valid any more, as
// the change itself may have ended it.
//
// Lives as long as the process, so that a restart of the web server forgets nothing. After the process, the
// database still tells which changes have been made, and a repeat is refused with 410. Thread-safe.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>

#include "base/limits/places.h"
#include "base/mutex.h"
#include "base/time/time.h"
#include "web/http.h"

namespace api {

struct Services;

class Repeats {
 public:
  // Values for web::Response::KeptFor. Briefly is for answers that hold a secret.
  static constexpr std::chrono::minutes Briefly{10};
  static constexpr std::chrono::hours Long{24};

  explicit Repeats(Clock clock) : clock_(std::move(clock)) { data_.Cancel(); }

  // Returns the middleware. Once the time of an answer is over, a repeat is refused with 410 for the rest of
  // the day, since the change has been made.
  web::Middleware Step(const Services& panel);

  // Drops what has been kept long enough. A job calls it, so that secrets go even if no request comes.
  void Forget();

 private:
  struct Run;
  struct Caller {
    std::map<std::string, std::shared_ptr<Run>> Runs;  // by key
    std::deque<Run*> Kept;  // the earliest first
    std::size_t Size = 0;  // of Kept, in bytes
  };
  using Callers = std::map<std::string, Caller>;

  web::Response respond(const Services& panel, web::Request& request, const web::Handler& next);
  std::pair<std::shared_ptr<Run>, bool> join(const Services& panel, const std::string& caller,
                                             std::string_view key);
  web::Response carryOut(const Services& panel, Run& run, web::Request& request, const web::Handler& next);
  bool await(Run& run, const web::Request& request);
  std::optional<web::Response> answerAgain(const Services& panel, const Run& run, web::Request& request);

  // These need the lock.
  void end(Run& run, const web::Response& response, bool isCutOff) REQUIRES(mutex_);
  void keep(Run& run, std::chrono::milliseconds time) REQUIRES(mutex_);
  void forgetAllBefore(const Context& data) REQUIRES(mutex_);
  static void dropAnswer(Run& run);
  static void dropEarliest(Caller& caller);
  static std::size_t sizeOf(const Run& run);

  const Clock clock_;
  const Places waiting_{16, 4};  // each takes a worker
  Mutex mutex_;
  std::condition_variable ended_;
  Callers callers_ GUARDED_BY(mutex_);
  Context data_ GUARDED_BY(mutex_);  // ends when the database is replaced whose changes are kept
};

}  // namespace api
