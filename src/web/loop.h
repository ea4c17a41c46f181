// The server's event loops, which do the I/O of many connections at once. Wraps Asio; internal to the server.
//
// A conversation over HTTP is a sequence of steps, so it is a coroutine here. Code that moves packets stands
// on net/io/loop.h instead: a packet only needs a callback, which costs less, and a timer that it may move
// each time.
//
// A connection belongs to one loop, whose only thread runs all of its coroutines. Other threads reach it
// through its Door.
#pragma once

#include <algorithm>
#include <deque>
#include <map>
#include <string>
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

#include "base/threads/guarded.h"

namespace web {

namespace asio = boost::asio;
using Moment = std::chrono::steady_clock::time_point;

using Executor = asio::io_context::executor_type;

// A coroutine on a loop. g++ 12 destroys temporaries in the arguments of a co_awaited call twice, so put any
// argument that owns memory into a named variable first.
template <class T = void>
using Task = asio::awaitable<T, Executor>;

constexpr auto awaited = asio::as_tuple(asio::use_awaitable_t<Executor>());
using AsyncDescriptor = asio::posix::basic_stream_descriptor<Executor>;
using Timer = asio::basic_waitable_timer<std::chrono::steady_clock,
                                         asio::wait_traits<std::chrono::steady_clock>, Executor>;

// What a loop calls on each of its connections.
class Connection {
 public:
  // Called several times a second, to enforce timeouts.
  virtual void Look(Moment now) = 0;

  // Closes the connection gracefully, after the request in progress.
  virtual void ShutDown() = 0;

  // Closes the connection immediately.
  virtual void Cut() = 0;

 protected:
  ~Connection() = default;
};

class Newcomer;

struct Loop {
  asio::io_context Context{1};
  std::unordered_set<Connection*> Connections;
  std::deque<Connection*> LongHeads;  // see LongHead
  std::deque<Newcomer*> Newcomers;  // the oldest first
  std::map<std::string, std::size_t> Neighbours;  // how many of these each network has
  Timer Clock{Context};  // paces the calls of Connection::Look
  std::string Date;  // the current value of the Date header
  bool Stopping = false;
};

// Lets other threads post work to an object that lives on a loop. Thread-safe.
class Door {
 public:
  Door(Loop& loop, std::weak_ptr<void> owner) : loop_(&loop), owner_(std::move(owner)) {}

  // Queues the work on the loop and keeps the owner alive until it has run. Once the door is closed, returns
  // false without moving from `work`.
  template <class Work>
  bool Post(Work&& work) {
    const auto loop = loop_.Lock();
    if (!*loop) return false;
    asio::post((*loop)->Context,
               [owner = owner_.lock(), work = std::forward<Work>(work)]() mutable { work(); });
    return true;
  }

  bool IsOpen() const { return loop_.Get(); }

  // The owner must call this, on its loop, before it is destroyed.
  void Close() { loop_.Set(nullptr); }

 private:
  Guarded<Loop*> loop_;  // null once it is closed
  const std::weak_ptr<void> owner_;
};

// Registers a connection with its loop for the lifetime of the coroutine that serves it. The destructor also
// closes the door.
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

// Bounds the memory of unfinished heads that are longer than usual. An honest client's head arrives at once,
// so when there are too many, the oldest is closed.
class LongHead {
 public:
  LongHead(Loop& loop, Connection& connection) : loop_(loop), connection_(connection) {
    constexpr std::size_t most = 64;
    if (loop_.LongHeads.size() >= most) {
      Connection* const oldest = loop_.LongHeads.front();
      loop_.LongHeads.pop_front();
      oldest->Cut();
    }
    loop_.LongHeads.push_back(&connection_);
  }
  ~LongHead() { std::erase(loop_.LongHeads, &connection_); }
  LongHead(const LongHead&) = delete;

 private:
  Loop& loop_;
  Connection& connection_;
};

// A connection until its first request has arrived. An honest client's comes at once, so when a loop has too
// many without one, the network that has most of them loses its oldest. So a crowd from one machine takes
// nobody else's place.
class Newcomer {
 public:
  // `most` is at least 1.
  Newcomer(Loop& loop, Connection& connection, const std::string& network, std::size_t most)
      : loop_(loop), connection_(connection), neighbours_(loop.Neighbours.try_emplace(network).first) {
    ++neighbours_->second;
    loop.Newcomers.push_back(this);
    if (loop.Newcomers.size() <= most) return;
    const auto neighboursOf = [](const Newcomer* newcomer) { return newcomer->neighbours_->second; };
    Newcomer* const oldest = *std::ranges::max_element(loop.Newcomers, {}, neighboursOf);
    oldest->leave();
    oldest->connection_.Cut();
  }
  ~Newcomer() { leave(); }
  Newcomer(const Newcomer&) = delete;

 private:
  void leave() {
    if (!std::erase(loop_.Newcomers, this)) return;
    if (--neighbours_->second == 0) loop_.Neighbours.erase(neighbours_);
  }

  Loop& loop_;
  Connection& connection_;
  const std::map<std::string, std::size_t>::iterator neighbours_;
};

}  // namespace web
