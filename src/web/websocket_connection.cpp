#include "web/websocket_connection.h"

namespace web {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestQueue = 256;
constexpr std::size_t longestMessage = 512;  // browsers have nothing to tell
constexpr auto writeLimit = 10s;
constexpr auto pingLimit = 60s;
constexpr auto closeLimit = 1s;

constexpr int goingAway = 1001;
constexpr int protocolError = 1002;

}  // namespace

WebSocketConnection::WebSocketConnection(Loop& loop, Stream stream, bool packs)
    : loop_(loop), stream_(std::move(stream)), packs_(packs) {}

Task<> WebSocketConnection::Serve(std::string_view head,
                                  const std::function<void(std::shared_ptr<WebSocket>)>& ready) {
  door_ = std::make_shared<Door>(loop_, weak_from_this());
  const Presence presence(loop_, *this, *door_);
  stream_.Allow(writeLimit);
  if (!co_await stream_.Write(head)) co_return;
  stream_.AllowAnyTime();
  open_ = true;
  ready(shared_from_this());
  if (loop_.Stopping) close(goingAway);
  do takeFrames();
  while (co_await stream_.ReadMore());
  open_ = false;
}

void WebSocketConnection::Send(std::shared_ptr<const WebSocketText> text) {
  door_->Post([this, text = std::move(text)] { queue(Bytes(text, packs_ ? &text->Packed : &text->Plain)); });
}

void WebSocketConnection::Ping() {
  door_->Post([this] {
    queue(ControlFrame(Opcode::Ping, ""));
    answerDue_ = std::min(answerDue_, std::chrono::steady_clock::now() + pingLimit);
  });
}

void WebSocketConnection::Close(int code) {
  door_->Post([this, code] { close(code); });
}

void WebSocketConnection::Look(Moment now) {
  if (now > answerDue_ || stream_.IsLate(now)) Cut();
}

void WebSocketConnection::ShutDown() { close(goingAway); }

void WebSocketConnection::queue(Bytes frame) {
  if (closing_) return;
  if (queue_.size() >= longestQueue) return Cut();  // it reads too slowly
  write(std::move(frame));
}

void WebSocketConnection::close(int code) {
  if (!std::exchange(closing_, true)) write(std::make_shared<const std::string>(CloseFrame(code)));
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
    const auto frame = CutFrame(rest, longestMessage);
    if (!frame) {
      close(protocolError);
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
  if (!closing_) close(1000);
  else if (!writing_) Cut();
}

}  // namespace web
