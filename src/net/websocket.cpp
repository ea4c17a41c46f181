#include "net/websocket.h"

#include <boost/asio/compose.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <poll.h>

#include "base/text/host_port.h"
#include "net/client_stream.h"
#include "net/dial.h"
#include "net/http_url.h"

namespace net {
namespace {

namespace asio = boost::asio;
namespace websocket = boost::beast::websocket;
using boost::system::error_code;

constexpr std::size_t longestMessage = 64 << 20;

// Lets Beast read and write our stream on an event loop.
class Layer {
 public:
  using executor_type = asio::io_context::executor_type;

  Layer(asio::io_context& loop, ClientStream stream)
      : loop_(loop), stream_(std::move(stream)), ready_(loop, stream_.Socket().Get()) {}
  ~Layer() { ready_.release(); }

  executor_type get_executor() const noexcept { return loop_.get_executor(); }

  template <class Buffers, class Handler>
  auto async_read_some(const Buffers& buffers, Handler&& handler) {
    const asio::mutable_buffer room = *asio::buffer_sequence_begin(buffers);
    return step(
        [this, room] {
          return stream_.TryRead({static_cast<char*>(room.data()), room.size()});
        },
        handler);
  }

  template <class Buffers, class Handler>
  auto async_write_some(const Buffers& buffers, Handler&& handler) {
    const asio::const_buffer bytes = *asio::buffer_sequence_begin(buffers);
    return step(
        [this, bytes] {
          return stream_.TryWrite({static_cast<const char*>(bytes.data()), bytes.size()});
        },
        handler);
  }

  // Why the stream broke off, if Beast was only told that it did.
  std::optional<Error> Failure;

 private:
  template <class Try, class Handler>
  auto step(Try attempt, Handler& handler) {
    return asio::async_compose<Handler, void(error_code, std::size_t)>(
        [this, attempt, begun = false](auto& self, error_code error = {}) mutable {
          // The handler must not run inside the call that begins the operation.
          if (!std::exchange(begun, true)) return asio::post(loop_, std::move(self));
          if (error) return self.complete(error, 0);
          const Result<ClientStream::Step> done = attempt();
          if (!done) {
            Failure = done.error();
            return self.complete(asio::error::connection_aborted, 0);
          }
          if (done->Wait) {
            const auto want = done->Wait == POLLIN ? ready_.wait_read : ready_.wait_write;
            return ready_.async_wait(want, std::move(self));
          }
          self.complete(done->Moved ? error_code() : asio::error::eof, done->Moved);
        },
        handler, loop_);
  }

  asio::io_context& loop_;
  ClientStream stream_;
  asio::posix::stream_descriptor ready_;  // only waits; the socket is the stream's
};

// Beast calls it when both sides have said goodbye; destroying the stream closes the connection.
template <class Handler>
void async_teardown(boost::beast::role_type, Layer& layer, Handler&& handler) {
  asio::post(layer.get_executor(),
             [handler = std::forward<Handler>(handler)]() mutable { handler(error_code()); });
}

// Beast calls it when one of its time limits has passed; we set none.
void beast_close_socket(Layer&) {}

// How an operation has ended. Its handler points here.
struct Done {
  bool Ended = false;
  error_code Error;

  auto Handler() {
    return [this](error_code error, std::size_t = 0) {
      Error = error;
      Ended = true;
    };
  }
};

class Socket final : public WebSocket {
 public:
  explicit Socket(ClientStream stream) : socket_(loop_, std::move(stream)) {
    socket_.read_message_max(longestMessage);
  }

  Result<void> ShakeHands(const Context& context, const std::string& host, const std::string& target) {
    Done done;
    websocket::response_type answer;
    socket_.async_handshake(answer, host, target, done.Handler());
    TRY(run(context, done));
    if (done.Error == websocket::error::upgrade_declined)
      return Fail("websocket: bad handshake: HTTP {}", answer.result_int());
    return outcome(done);
  }

  Result<std::string> Read(const Context& context) override {
    if (!reading_) {
      reading_.emplace();
      socket_.async_read(received_, reading_->Handler());
    }
    TRY(run(context, *reading_));
    const Done done = *std::exchange(reading_, std::nullopt);
    TRY(outcome(done));
    std::string text = boost::beast::buffers_to_string(received_.data());
    received_.clear();
    return text;
  }

  Result<void> Send(const Context& context, const std::string& text) override {
    sent_ = {.Text = text};
    socket_.async_write(asio::buffer(sent_.Text), sent_.End.Handler());
    TRY(run(context, sent_.End));
    return outcome(sent_.End);
  }

  int CloseCode() const override { return socket_.reason().code; }

 private:
  Result<void> run(const Context& context, const Done& done) {
    const auto watch = context.OnCancel([this] { asio::post(loop_, [] {}); });
    while (!done.Ended) {
      TRY(context.Check());
      loop_.restart();
      loop_.run_one_for(std::chrono::milliseconds(PollTime(context)));
    }
    return {};
  }

  Result<void> outcome(const Done& done) const {
    if (!done.Error) return {};
    if (done.Error == websocket::error::closed) {
      const websocket::close_reason& reason = socket_.reason();
      return Fail("websocket: close {} {}", reason.code, std::string_view(reason.reason));
    }
    if (const auto& failure = socket_.next_layer().Failure) return Wrap(*failure, "websocket");
    if (done.Error == asio::error::eof || done.Error == boost::beast::http::error::end_of_stream)
      return Fail("websocket: unexpected EOF");
    return Fail("websocket: {}", done.Error.message());
  }

  asio::io_context loop_;
  websocket::stream<Layer> socket_;
  boost::beast::flat_buffer received_;
  std::optional<Done> reading_;  // the read that goes on from call to call
  struct {
    std::string Text;
    Done End;
  } sent_;
};

}  // namespace

Result<std::unique_ptr<WebSocket>> WebSocket::Open(const Context& context, const std::string& url,
                                                   const std::string& proxy) {
  const HttpUrl parsed = TRY(HttpUrl::Parse(url));
  const bool secure = parsed.Scheme == "wss";
  if (!secure && parsed.Scheme != "ws") return Fail("unsupported protocol scheme {:?}", parsed.Scheme);
  const std::uint16_t port = parsed.Port ? parsed.Port : secure ? 443 : 80;
  ClientStream stream = proxy.empty() ? ClientStream(TRY(Dial(context, parsed.Host, port, Reach::Private)))
                                      : TRY(DialThroughSocks(context, proxy, parsed.Host, port));
  if (secure) TRY(stream.StartTls(context, {.Host = parsed.Host, .Protocols = {"http/1.1"}}));
  auto socket = std::make_unique<Socket>(std::move(stream));
  const std::string place = parsed.Port ? JoinHostPort(parsed.Host, port) : parsed.Host;
  TRY(socket->ShakeHands(context, place, parsed.Target));
  return socket;
}

}  // namespace net
