// A connection after its upgrade to a websocket. Internal to the server; use it only on its loop.
#pragma once

#include <deque>

#include "web/stream.h"
#include "web/websocket_frames.h"

namespace web {

class WebSocketConnection final : public Connection,
                                  public std::enable_shared_from_this<WebSocketConnection> {
 public:
  // `packs` is whether the client negotiated compression.
  WebSocketConnection(Loop& loop, Stream stream, bool packs);

  // Writes `head`, the handshake response, and passes a thread-safe handle to `ready`. Completes when the
  // connection closes.
  Task<> Serve(std::string_view head, const std::function<void(std::shared_ptr<WebSocket>)>& ready);

  void Send(const std::shared_ptr<const WebSocketText>& text);
  void Ping();
  void Close(int code);

  void Look(Moment now) override;
  void ShutDown() override;
  void Cut() override { stream_.Cut(); }

 private:
  using Bytes = std::shared_ptr<const std::string>;

  void queue(Bytes frame);
  void queue(std::string frame) { queue(std::make_shared<const std::string>(std::move(frame))); }
  void write(Bytes frame);
  Task<> writeQueue();
  void takeFrames();
  void take(const Frame& frame);

  Loop& loop_;
  Stream stream_;
  const bool packs_;
  std::deque<Bytes> queue_;
  bool writing_ = false;
  bool closing_ = false;  // our close frame is queued or sent
  bool farewell_ = false;  // the client's close frame has arrived
  Moment answerDue_ = Moment::max();  // the deadline for a reply to our ping
};

}  // namespace web
