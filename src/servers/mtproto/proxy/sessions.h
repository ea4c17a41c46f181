// The clients that are connected. They have a thread of their own, so that no crowd of strangers slows them
// down. Thread-safe.
#pragma once

#include <list>

#include "base/files/descriptor.h"
#include "servers/mtproto/proxy/session.h"

namespace servers::mtproto {

class Sessions {
 public:
  // The settings must outlive them.
  static Result<std::unique_ptr<Sessions>> Start(const Config& settings, Clock now);

  Sessions(const Sessions&) = delete;

  // Ends all.
  ~Sessions();

  // Begins with the answer to the client's hello. Returns at once.
  void Begin(Descriptor connection, ClientPtr client, std::string answer);

  // Returns when those are gone whose clients may not go on.
  void EndUnwelcome();

  // Returns when all that their clients have received so far is counted.
  void Settle();

 private:
  Sessions(const Config& settings, Clock now, std::unique_ptr<net::Loop> loop);
  void begin(std::unique_ptr<net::Stream> connection, ClientPtr client, std::string answer);
  void endUnwelcome();

  const Config& settings_;
  const Clock now_;
  const std::unique_ptr<net::Loop> loop_;  // all that follows belongs to its thread
  std::int64_t served_ = 0;
  std::list<std::unique_ptr<Session>> all_;
  std::optional<net::Timer> sweep_;  // when a client has used up its quota
};

}  // namespace servers::mtproto
