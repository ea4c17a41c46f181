// A callback that may replace or destroy itself while it runs.
#pragma once

#include <functional>
#include <memory>

namespace net {

class Callback {
 public:
  Callback() = default;
  explicit Callback(std::function<void()> function)
      : function_(function ? std::make_shared<std::function<void()>>(std::move(function)) : nullptr) {}

  // Does nothing if there is no function.
  void Run() const {
    if (const auto running = function_) (*running)();
  }

 private:
  std::shared_ptr<const std::function<void()>> function_;
};

}  // namespace net
