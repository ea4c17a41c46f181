// Threads that move bytes for many connections at once. This wraps Asio for the sources of the server; nobody
// else includes it.
//
// A connection lives on one loop, whose only thread runs all of its coroutines. Other threads reach it
// through its Door.
#pragma once

#include <unordered_set>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/basic_waitable_timer.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace web {

namespace asio = boost::asio;
using Moment = std::chrono::steady_clock::time_point;

// g++ 12 destroys temporaries in the arguments of a co_awaited call twice: name what owns memory first.
using Executor = asio::io_context::executor_type;
template <class T = void>
using Task = asio::awaitable<T, Executor>;
constexpr auto awaited = asio::as_tuple(asio::use_awaitable_t<Executor>());
using AsyncDescriptor = asio::posix::basic_stream_descriptor<Executor>;
using Timer = asio::basic_waitable_timer<std::chrono::steady_clock,
                                         asio::wait_traits<std::chrono::steady_clock>, Executor>;

// What a loop asks of each of its connections.
class Connection {
 public:
  virtual void Look(Moment now) = 0;  // comes several times a second, to end what takes too long
  virtual void ShutDown() = 0;  // end after the running request
  virtual void Cut() = 0;  // end now

 protected:
  ~Connection() = default;
};

struct Loop {
  asio::io_context Context{1};
  std::unordered_set<Connection*> Connections;
  Timer Clock{Context};
  std::string Date;  // as headers tell it
  bool Stopping = false;
};

// The way for other threads to an object that lives on a loop.
class Door {
 public:
  Door(Loop& loop, std::weak_ptr<void> owner) : loop_(&loop), owner_(std::move(owner)) {}

  // Runs the work on the loop, where the owner stays alive for it. Once the door is closed it answers false
  // and leaves the work alone.
  template <class Work>
  bool Post(Work&& work) {
    std::lock_guard lock(mutex_);
    if (!loop_) return false;
    asio::post(loop_->Context,
               [owner = owner_.lock(), work = std::forward<Work>(work)]() mutable { work(); });
    return true;
  }

  bool IsOpen() const {
    std::lock_guard lock(mutex_);
    return loop_;
  }

  // The owner calls this on its loop before it ends.
  void Close() {
    std::lock_guard lock(mutex_);
    loop_ = nullptr;
  }

 private:
  mutable std::mutex mutex_;
  Loop* loop_;
  const std::weak_ptr<void> owner_;
};

// Enters a connection's loop, and leaves it at the end of the coroutine that serves the connection.
class Presence {
 public:
  Presence(Loop& loop, Connection& connection, Door& door)
      : loop_(loop), connection_(connection), door_(door) {
    loop_.Connections.insert(&connection);
  }
  ~Presence() {
    door_.Close();
    loop_.Connections.erase(&connection_);
    if (loop_.Stopping && loop_.Connections.empty()) loop_.Clock.cancel();
  }

 private:
  Loop& loop_;
  Connection& connection_;
  Door& door_;
};

}  // namespace web
