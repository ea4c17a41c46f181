// How an object tells its owner that it has ended, or what came of it. Mostly its owner destroys it then.
//
//   struct Hooks {
//     net::LastCall<Error> Ended;  // the owner gives any function that takes an error
//   };
//   ...
//   if (failure) return hooks_.Ended(*failure);
//
// The owner's function runs when the loop's present callback has returned, and before any other callback. So
// nothing goes on in an object that is gone. Only the first call counts, and not even that if the object is
// destroyed before the function runs.
#pragma once

#include <concepts>

#include "net/io/loop.h"

namespace net {

template <class... Outcome>
class LastCall {
 public:
  template <std::invocable<Outcome...> Function>
  LastCall(Function function) : function_(std::move(function)) {}

  // Call it on the loop's thread.
  void operator()(Outcome... outcome) {
    if (!function_) return;
    due_ = std::make_shared<Loop::Work>(
        [function = std::exchange(function_, nullptr), ... outcome = std::move(outcome)]() mutable {
          function(std::move(outcome)...);
        });
    Loop::runNext(due_);
  }

 private:
  std::move_only_function<void(Outcome...)> function_;
  std::shared_ptr<Loop::Work> due_;
};

}  // namespace net
