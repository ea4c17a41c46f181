// Alerts on their way to the operator. Each is kept until its recipient has it, for hours if need be, and
// rather sent twice than never.
//
//   outbox.Begin(send);
//   outbox.Post({Channel::Mail, "ann@example.org"}, alert);
//
// A recipient whom nothing reaches holds up no other. If one thing after another fails, such as the outbounds
// of one provider, he gets a few messages and then one for all that has happened since, ever less often.
// Logins always come one by one.
//
// It outlives the server's restarts, and Store and Load take it over that of the process. Thread-safe.
#pragma once

#include <deque>
#include <map>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "notify/alert.h"

namespace notify {

struct Addressee {
  notify::Channel Channel = Channel::Mail;
  std::string Address;  // in the channel's own form; may be ""

  auto operator<=>(const Addressee&) const = default;
};

// No alert will reach this recipient until somebody sets that right.
inline constexpr ErrorKind InVain;

// This alert will never reach the recipient, but others may.
inline constexpr ErrorKind Unwanted;

class Outbox {
 public:
  // `clock` tells ages alone, so it should be one that nobody can set. Sleep returns false if the context
  // ended first.
  using Sleep = std::function<bool(const Context&, std::chrono::milliseconds)>;
  explicit Outbox(Clock clock, Sleep sleep = &Context::Sleep)
      : clock_(std::move(clock)), sleep_(std::move(sleep)) {}

  // Delivers from now on, until End, and begins with what is left. `send` runs on a thread for each
  // recipient. If it fails with InVain, what waits for that recipient is dropped; with Unwanted, this alert.
  using Send = std::function<Result<void>(const Context&, const Addressee&, const Alert&)>;
  void Begin(Send send);

  // Never waits. If too many wait for this recipient, one is dropped, first of all one that a stranger has
  // caused.
  void Post(const Addressee& to, Alert alert);

  // Ends the deliveries that are under way, and waits for that. What hasn't arrived stays.
  void End();

  // Writes what hasn't arrived into the file, or deletes it if there is nothing. Call it now and then, and
  // after End.
  Result<void> Store(const std::string& path) const;

  // Takes the alerts from the file, and deletes it. Passes if there is none.
  Result<void> Load(const std::string& path);

 private:
  struct Letter : Alert {
    UnixMs Since = 0;  // when it began to wait
  };

  // How often one occasion is told.
  struct Pace {
    int Sent = 0;  // in a row
    UnixMs Last = 0;
    UnixMs Next = 0;
  };
  struct Queue {
    std::deque<Letter> Waiting;
    std::optional<Letter> UnderWay;
    std::map<Occasion, Pace> Paces;
    bool IsServed = false;
  };

  void serve(const Context& context, const Addressee& to);
  bool isDone(const Context& context, Queue& queue);
  void post(const Addressee& to, Letter letter);
  std::optional<Letter> take(const Addressee& to);
  void giveUpOld(const Addressee& to, Queue& queue) const;
  void settle(const Addressee& to, Letter letter, bool hasArrived);
  void giveUp(const Addressee& to, const Error& refusal);
  static void drop(const Addressee& to, std::deque<Letter>& waiting);
  void startWorker(const Addressee& to, Queue& queue) REQUIRES(mutex_);

  const Clock clock_;
  const Sleep sleep_;
  mutable Mutex mutex_;
  std::map<Addressee, Queue> queues_ GUARDED_BY(mutex_);
  Send send_;  // changes only while there are no workers
  std::unique_ptr<Tasks> tasks_ GUARDED_BY(mutex_);  // null between End and Begin
};

}  // namespace notify
