// Calls of a gRPC server on loopback, without TLS and without streams. Thread-safe.
//
//   const auto answers = client.Call("/package.Service/Method", {request.SerializeAsString()}, 10s);
//
// All its waits go by the steady clock and are made here, by the caller's thread. gRPC's own library has
// threads and timers of its own, which go by the time of day: after the clock was set back, no call returned.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "base/threads/context.h"
#include "base/threads/guarded.h"

namespace core {

class GrpcClient {
 public:
  // `question` is a method without arguments that the server can answer at once.
  GrpcClient(std::uint16_t port, std::string question);
  ~GrpcClient();

  // Calls the method with each of the requests, many at a time, and returns the responses in their order. The
  // server may carry them out in any other.
  //
  // A call fails with Unanswered after `patience`, and before if the server hangs: after `untilAsked` it is
  // asked the question, and has a second for the answer. The calls that are left then fail, too.
  //
  // Fails with Unavailable if there is no connection, with Unimplemented for a method that the server lacks,
  // and otherwise with the server's message.
  std::vector<Result<std::string>> Call(
      const std::string& method, const std::vector<std::string>& requests, std::chrono::milliseconds patience,
      std::chrono::milliseconds untilAsked = std::chrono::milliseconds(500)) const;

  // Like a call with the question, except that the whole patience is for its answer.
  Result<std::string> Ask(std::chrono::milliseconds patience) const;

 private:
  struct Exchange;
  class Connection;
  using ConnectionPtr = std::unique_ptr<Connection>;

  Result<ConnectionPtr> connect(const Context& life) const;
  Result<void> carryOut(const std::string& method, std::vector<Exchange>& exchanges,
                        std::chrono::milliseconds patience, std::chrono::milliseconds untilAsked) const;

  const std::uint16_t port_;
  const std::string question_;
  mutable Guarded<std::vector<ConnectionPtr>> idle_;
};

}  // namespace core
