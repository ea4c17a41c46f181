// A callback that may replace or destroy itself while it runs.
#pragma once

#include <functional>
#include <utility>

namespace net {

class Callback {
 public:
  Callback() = default;
  explicit Callback(std::function<void()> function) : function_(std::move(function)) {}

  Callback(Callback&& other) noexcept : function_(other.take()) {}
  Callback& operator=(Callback&& other) noexcept {
    take();
    function_ = other.take();
    return *this;
  }
  ~Callback() { take(); }

  // Does nothing if there is no function, or if it runs already.
  void Run() {
    if (!function_) return;
    Running running{std::exchange(function_, nullptr), this};
    running_ = &running;
    running.Function();
  }

 private:
  // The function stays here as long as it runs. Then it returns home, unless it was replaced.
  struct Running {
    std::function<void()> Function;
    Callback* Home;

    ~Running() {
      if (!Home) return;
      Home->function_ = std::move(Function);
      Home->running_ = nullptr;
    }
  };

  std::function<void()> take() {
    if (running_) std::exchange(running_, nullptr)->Home = nullptr;
    return std::exchange(function_, nullptr);
  }

  std::function<void()> function_;
  Running* running_ = nullptr;
};

}  // namespace net
