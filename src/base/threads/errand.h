// What a thread works on from beginning to end: a request, one run of a job, one update of a bot.
//
//   const Errand errand(database.UntilReplaced());  // in the frame that calls the handler
//
// An errand is void once what it may have read no longer holds, as after an import of the database. Whoever
// would store something or change the core then refuses to. The threads of Parallel and Tasks belong to the
// errand of the thread that started them. A thread without an errand is never refused.
#pragma once

#include "base/threads/context.h"

// The database has been replaced since the errand began, or is being replaced.
inline constexpr ErrorKind DatabaseReplaced;

class Errand {
 public:
  // Begins the calling thread's errand, which is void when `basis` has ended. The destructor returns to the
  // errand that the thread had before.
  explicit Errand(Context basis) : outer_(std::exchange(ofThisThread(), std::move(basis))) {}
  ~Errand() { ofThisThread() = outer_; }
  Errand(const Errand&) = delete;

  static bool IsVoid() { return ofThisThread().Ended(); }

  // Fails with DatabaseReplaced if the calling thread's errand is void.
  static Result<void> Check() {
    return IsVoid() ? FailAs(DatabaseReplaced, "the database was replaced") : Result<void>();
  }

  // Returns the context on which the calling thread's errand is based, to hand it to another thread.
  static Context Basis() { return ofThisThread(); }

  // Lets the calling thread's errand go on. For whoever has made it void, and reads everything again.
  static void Rebase(Context basis) { ofThisThread() = std::move(basis); }

 private:
  static Context& ofThisThread() {
    thread_local Context basis;
    return basis;
  }

  const Context outer_;
};
