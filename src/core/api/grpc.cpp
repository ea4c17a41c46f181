#include "core/api/grpc.h"

#include <cstring>

#include <nghttp2/nghttp2.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/encoding/encoding.h"
#include "core/api/client.h"
#include "net/dial.h"

namespace core {
namespace {

using namespace std::chrono_literals;

constexpr auto untilSilent = 1s;

// HTTP/2 advises servers to take at least 100 at a time. The question must find a place among them.
constexpr std::size_t callsAtOnce = 64;

// A message travels behind a byte that tells whether it is compressed, and four with its size.
constexpr std::size_t prefixSize = 5;

std::string framed(const std::string& message) {
  std::string frame(1, '\0');
  for (int shift = 24; shift >= 0; shift -= 8) frame += static_cast<char>(message.size() >> shift);
  return frame + message;
}

std::string_view textOf(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

// One call on its way.
struct GrpcClient::Exchange {
  std::string Request;  // framed
  std::size_t Sent = 0;
  std::string Status;  // "0" for a success
  std::string Message;  // percent-encoded
  std::string Response;  // framed
  bool IsOver = false;

  Result<std::string> Outcome() && {
    if (Status.empty()) return FailAs(Unavailable, "the connection to the core was closed");
    if (Status == "0" && Response.size() >= prefixSize) return std::move(Response).substr(prefixSize);
    Error error{UrlDecode(Message), {}};
    if (Status == "4") error.Kinds.push_back(&Unanswered);
    if (Status == "12") error.Kinds.push_back(&Unimplemented);
    if (Status == "14") error.Kinds.push_back(&Unavailable);
    return tl::unexpected(std::move(error));
  }
};

// Speaks HTTP/2 for one thread at a time. Nothing happens on it between its calls.
class GrpcClient::Connection {
 public:
  explicit Connection(Descriptor socket) : socket_(std::move(socket)) {
    nghttp2_session_callbacks* callbacks = nullptr;
    nghttp2_session_callbacks_new(&callbacks);
    nghttp2_session_callbacks_set_on_header_callback(callbacks, &Connection::takeHeader);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, &Connection::takeData);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, &Connection::noteEnd);
    nghttp2_session_client_new(&session_, callbacks, nullptr);
    nghttp2_session_callbacks_del(callbacks);
    constexpr std::int32_t wide = 1 << 30;  // the counters of thousands of clients are megabytes
    const nghttp2_settings_entry window{NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, wide};
    nghttp2_submit_settings(session_, NGHTTP2_FLAG_NONE, &window, 1);
    nghttp2_session_set_local_window_size(session_, NGHTTP2_FLAG_NONE, 0, wide);
  }
  ~Connection() { nghttp2_session_del(session_); }
  Connection(const Connection&) = delete;

  // Whether the server has kept it open.
  bool IsOpen() { return receive() && nghttp2_session_check_request_allowed(session_); }

  // Starts the exchange. The connection must not work on after it has gone, unless it was over.
  Result<void> Begin(const std::string& method, Exchange& exchange) {
    const auto header = [](std::string_view name, std::string_view value) {
      const auto bytes = [](std::string_view text) {
        return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
      };
      return nghttp2_nv{bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE};
    };
    const nghttp2_nv headers[] = {header(":method", "POST"),
                                  header(":scheme", "http"),
                                  header(":path", method),
                                  header(":authority", "127.0.0.1"),
                                  header("content-type", "application/grpc"),
                                  header("te", "trailers")};
    const nghttp2_data_provider body{{.ptr = &exchange}, &Connection::giveData};
    if (nghttp2_submit_request(session_, nullptr, headers, std::size(headers), &body, &exchange) < 0)
      return FailAs(Unavailable, "the core takes no more calls on this connection");
    return {};
  }

  // Returns whether the exchange is over, at the latest when `life` ends.
  Result<bool> Work(const Context& life, const Exchange& exchange) {
    while (!exchange.IsOver) {
      TRY(send());
      const short wanted = unsent_.empty() ? POLLIN : POLLIN | POLLOUT;
      pollfd waiting{socket_.Get(), wanted, 0};
      poll(&waiting, 1, net::PollTime(life));
      if (waiting.revents & ~POLLOUT) TRY(receive());
      else if (!waiting.revents && life.Ended()) return false;
    }
    return true;
  }

 private:
  // Sends all frames at once, as small packets would wait for each other.
  Result<void> send() {
    const std::uint8_t* bytes = nullptr;
    while (unsent_.size() < 1 << 20) {
      const auto size = nghttp2_session_mem_send(session_, &bytes);
      if (size < 0) return broken(nghttp2_strerror(static_cast<int>(size)));
      if (size == 0) break;
      unsent_ += textOf(bytes, static_cast<std::size_t>(size));
    }
    if (unsent_.empty()) return {};
    const auto sent = ::send(socket_.Get(), unsent_.data(), unsent_.size(), MSG_NOSIGNAL);
    if (sent < 0) return errno == EAGAIN ? Result<void>() : broken(std::strerror(errno));
    unsent_.erase(0, static_cast<std::size_t>(sent));
    return {};
  }

  // Takes what has arrived.
  Result<void> receive() {
    std::uint8_t bytes[1 << 16];
    while (true) {
      const auto size = recv(socket_.Get(), bytes, sizeof bytes, 0);
      if (size == 0) return broken("closed");
      if (size < 0) return errno == EAGAIN ? Result<void>() : broken(std::strerror(errno));
      const auto taken = nghttp2_session_mem_recv(session_, bytes, static_cast<std::size_t>(size));
      if (taken < 0) return broken(nghttp2_strerror(static_cast<int>(taken)));
    }
  }

  static tl::unexpected<Error> broken(const char* reason) {
    return FailAs(Unavailable, "the connection to the core: {}", reason);
  }

  // ---- called by the library

  static Exchange* exchangeOf(nghttp2_session* session, std::int32_t stream) {
    return static_cast<Exchange*>(nghttp2_session_get_stream_user_data(session, stream));
  }

  static ssize_t giveData(nghttp2_session*, std::int32_t, std::uint8_t* room, std::size_t size,
                          std::uint32_t* flags, nghttp2_data_source* source, void*) {
    Exchange& exchange = *static_cast<Exchange*>(source->ptr);
    const std::size_t count = exchange.Request.copy(reinterpret_cast<char*>(room), size, exchange.Sent);
    exchange.Sent += count;
    if (exchange.Sent == exchange.Request.size()) *flags |= NGHTTP2_DATA_FLAG_EOF;
    return static_cast<ssize_t>(count);
  }

  static int takeHeader(nghttp2_session* session, const nghttp2_frame* frame, const std::uint8_t* name,
                        std::size_t nameSize, const std::uint8_t* value, std::size_t valueSize, std::uint8_t,
                        void*) {
    Exchange* const exchange = exchangeOf(session, frame->hd.stream_id);
    const std::string_view key = textOf(name, nameSize);
    if (exchange && key == "grpc-status") exchange->Status = textOf(value, valueSize);
    if (exchange && key == "grpc-message") exchange->Message = textOf(value, valueSize);
    return 0;
  }

  static int takeData(nghttp2_session* session, std::uint8_t, std::int32_t stream, const std::uint8_t* bytes,
                      std::size_t size, void*) {
    if (Exchange* const exchange = exchangeOf(session, stream)) exchange->Response += textOf(bytes, size);
    return 0;
  }

  static int noteEnd(nghttp2_session* session, std::int32_t stream, std::uint32_t, void*) {
    if (Exchange* const exchange = exchangeOf(session, stream)) exchange->IsOver = true;
    return 0;
  }

  const Descriptor socket_;
  nghttp2_session* session_ = nullptr;
  std::string unsent_;
};

GrpcClient::GrpcClient(std::uint16_t port, std::string question)
    : port_(port), question_(std::move(question)) {}

GrpcClient::~GrpcClient() = default;

Result<GrpcClient::ConnectionPtr> GrpcClient::connect(const Context& life) const {
  while (true) {
    ConnectionPtr connection;
    {
      const auto idle = idle_.Lock();
      if (idle->empty()) break;
      connection = std::move(idle->back());
      idle->pop_back();
    }
    if (connection->IsOpen()) return connection;
  }
  auto socket = net::Dial(life, "127.0.0.1", port_, net::Reach::Private);
  if (!socket) return FailAs(life.Ended() ? Unanswered : Unavailable, "{}", socket.error().Text);
  return std::make_unique<Connection>(*std::move(socket));
}

Result<std::string> GrpcClient::Ask(std::chrono::milliseconds patience) const {
  return std::move(Call(question_, {""}, patience, patience).front());
}

std::vector<Result<std::string>> GrpcClient::Call(const std::string& method,
                                                  const std::vector<std::string>& requests,
                                                  std::chrono::milliseconds patience,
                                                  std::chrono::milliseconds untilAsked) const {
  std::vector<Exchange> exchanges;
  for (const std::string& request : requests) exchanges.push_back({.Request = framed(request)});
  const Result<void> done = carryOut(method, exchanges, patience, untilAsked);
  std::vector<Result<std::string>> answers;
  for (Exchange& exchange : exchanges)
    answers.push_back(exchange.IsOver ? std::move(exchange).Outcome() : tl::unexpected(done.error()));
  return answers;
}

// Waits for the exchanges in their order, while those behind are on their way. Fails if some are not over.
Result<void> GrpcClient::carryOut(const std::string& method, std::vector<Exchange>& exchanges,
                                  std::chrono::milliseconds patience,
                                  std::chrono::milliseconds untilAsked) const {
  const auto silence = FailAs(Unanswered, "the core does not answer");
  Context life = Context().WithTimeout(patience);
  ConnectionPtr connection = TRY(connect(life));
  std::size_t begun = 0;
  for (std::size_t i = 0; i < exchanges.size(); ++i) {
    while (begun < std::min(i + callsAtOnce, exchanges.size()))
      TRY(connection->Begin(method, exchanges[begun++]));
    while (!TRY(connection->Work(life.WithTimeout(untilAsked), exchanges[i]))) {
      if (life.Ended()) return silence;
      Exchange question{.Request = framed("")};
      TRY(connection->Begin(question_, question));
      if (!TRY(connection->Work(Context().WithTimeout(untilSilent), question))) return silence;
    }
    life = Context().WithTimeout(patience);
  }
  const auto idle = idle_.Lock();
  idle->push_back(std::move(connection));
  return {};
}

}  // namespace core
