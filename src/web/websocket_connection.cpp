// Frames wait in `queue_`, which one coroutine at a time empties (`writing_`). Either side may begin to
// close. Once our close frame is in the queue (`closing_`), no other follows. The connection ends when the
// client's has arrived, too (`farewell_`), or a second after ours was sent.
#include "web/websocket_connection.h"

namespace web {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostUnsent = 256;
constexpr std::size_t longestReceived = 512;  // the pages send no messages
constexpr auto writeLimit = 10s;
constexpr auto pingLimit = 60s;
constexpr auto closeLimit = 1s;

constexpr int protocolError = 1002;

// The thread-safe handle to a connection. It may outlive the connection and its loop.
class Handle final : public WebSocket {
 public:
  Handle(WebSocketConnection& connection, std::shared_ptr<Door> door)
      : connection_(connection), door_(std::move(door)) {}

  void Send(std::shared_ptr<const WebSocketText> text) override {
    door_->Post([&connection = connection_, text = std::move(text)] { connection.Send(text); });
  }
  void Ping() override {
    door_->Post([&connection = connection_] { connection.Ping(); });
  }
  void Close(int code) override {
    door_->Post([&connection = connection_, code] { connection.Close(code); });
  }
  bool Open() const override { return door_->IsOpen(); }

 private:
  WebSocketConnection& connection_;  // only while the door is open
  const std::shared_ptr<Door> door_;
};

}  // namespace

WebSocketConnection::WebSocketConnection(Loop& loop, Stream stream, bool packs)
    : loop_(loop), stream_(std::move(stream)), packs_(packs) {}

Task<> WebSocketConnection::Serve(std::string_view head,
                                  const std::function<void(std::shared_ptr<WebSocket>)>& ready) {
  const auto door = std::make_shared<Door>(loop_, weak_from_this());
  const Presence presence(loop_, *this, *door);
  stream_.Allow(writeLimit);
  if (!co_await stream_.Write(head)) co_return;
  stream_.AllowAnyTime();
  ready(std::make_shared<Handle>(*this, door));
  if (loop_.Stopping) Close(GoingAway);
  do takeFrames();
  while (co_await stream_.ReadMore());
}

void WebSocketConnection::Send(const std::shared_ptr<const WebSocketText>& text) {
  queue(Bytes(text, packs_ ? &text->Packed : &text->Plain));
}

void WebSocketConnection::Ping() {
  queue(ControlFrame(Opcode::Ping, ""));
  answerDue_ = std::min(answerDue_, std::chrono::steady_clock::now() + pingLimit);
}

void WebSocketConnection::Close(int code) {
  if (!std::exchange(closing_, true)) write(std::make_shared<const std::string>(CloseFrame(code)));
}

void WebSocketConnection::Look(Moment now) {
  if (now > answerDue_ || stream_.IsLate(now)) Cut();
}

void WebSocketConnection::ShutDown() { Close(GoingAway); }

void WebSocketConnection::queue(Bytes frame) {
  if (closing_) return;
  if (queue_.size() >= mostUnsent) return Cut();  // the client reads too slowly
  write(std::move(frame));
}

void WebSocketConnection::write(Bytes frame) {
  queue_.push_back(std::move(frame));
  if (!std::exchange(writing_, true)) asio::co_spawn(loop_.Context, writeQueue(), asio::detached);
}

Task<> WebSocketConnection::writeQueue() {
  const auto self = shared_from_this();
  while (!queue_.empty()) {
    const Bytes frame = std::move(queue_.front());
    queue_.pop_front();
    stream_.Allow(closing_ ? closeLimit : writeLimit);
    if (!co_await stream_.Write(*frame)) break;
  }
  writing_ = false;
  if (!closing_) stream_.AllowAnyTime();
  if (closing_ && farewell_) Cut();
}

void WebSocketConnection::takeFrames() {
  const std::string_view pending = stream_.Pending();
  std::string_view rest = pending;
  for (;;) {
    const auto frame = CutFrame(rest, longestReceived);
    if (!frame) {
      Close(protocolError);
      rest = {};
    }
    if (!frame || !*frame) break;
    take(**frame);
  }
  stream_.Use(pending.size() - rest.size());
}

void WebSocketConnection::take(const Frame& frame) {
  answerDue_ = Moment::max();
  if (frame.Kind == Opcode::Ping) queue(ControlFrame(Opcode::Pong, frame.Payload));
  if (frame.Kind != Opcode::Close) return;
  farewell_ = true;
  if (!closing_) Close(1000);
  else if (!writing_) Cut();
}

}  // namespace web
