#include "web/http_connection.h"

#include <future>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/descriptor.h"
#include "base/logging/logger.h"
#include "web/client_address.h"
#include "web/http.h"
#include "web/request_parser.h"
#include "web/stream.h"
#include "web/websocket_connection.h"

namespace web {
namespace {

constexpr std::chrono::seconds lastChance(1);
constexpr std::chrono::seconds bodyLimitWithoutSeat(1);
constexpr std::size_t filePiece = 256 << 10;
constexpr std::size_t usualHead = 4 << 10;
constexpr std::size_t longBody = 16 << 10;
constexpr std::chrono::milliseconds pauseWhileFull(100);

using Piece = std::promise<Result<std::string>>;  // of a body

// A response whose body others may send, too.
struct Outgoing : Response {
  Outbox::Body LongBody;
};

// Null if the connection was closed while a worker had the request.
using Answer = std::shared_ptr<Outgoing>;

Answer answerWith(Response response) { return std::make_shared<Outgoing>(std::move(response)); }

Answer callHandler(const Site& site, Request& request) {
  try {
    Answer answer = answerWith(site.Answer(request));
    if (answer->Body.size() >= longBody) {
      answer->LongBody = site.Outbox.Add(std::exchange(answer->Body, {}));
      answer->Lasting = *answer->LongBody;
    }
    return answer;
  } catch (const std::exception& exception) {
    logger::Error("{} {}: {}", request.Method, request.Path(), exception.what());
    return answerWith(Bare(500));
  }
}

// What nobody waits for any more, or what would hold up the end of the server.
bool isInVain(const Request& request) {
  const bool onlyReads = request.Method == "GET" || request.Method == "HEAD";
  return onlyReads && (request.Caller.Ended() || request.UntilStop.Ended());
}

Answer tooBusy() {
  Response later = Bare(503);
  later.Headers.push_back({"Retry-After", "10"});
  return answerWith(std::move(later));
}

void finish(const Response& response) {
  if (response.DeleteFile) unlink(response.File.c_str());
  if (response.AfterSending) response.AfterSending();
}

// Returns nullopt for what is answered over the connection on which it came.
std::optional<Response> sendToHttps(const ServerOptions& options, const Request& request) {
  if (!options.Tls || request.OverTls) return {};
  const std::string asked(request.GetHeader("Host"));
  if (asked.empty()) return Bare(400);
  const std::string host = options.HostOverTls(asked);
  return host.empty() ? std::nullopt
                      : std::optional(Redirect(fmt::format("https://{}{}", host, request.Target)));
}

std::optional<WebSocketAnswer> agreeOnWebSocket(const Request& request) {
  if (request.GetHeader("Upgrade").empty()) return {};
  auto agreed = AcceptWebSocket(request);
  return agreed ? std::optional(*std::move(agreed)) : std::nullopt;
}

// Serve takes one request after the other: waits for it (`idle_`), reads its head, has it answered, and sends
// the answer, all on the loop's thread. The worker that has the request reaches the connection only through
// `door_`, which closes when Serve ends. As long as a worker has it, `answered_` is set. Whoever takes that,
// the worker's answer or Cut, lets Serve go on, so it goes on once.
class HttpConnection final : public Connection, public std::enable_shared_from_this<HttpConnection> {
 public:
  HttpConnection(Loop& loop, std::shared_ptr<const Site> site, int socket, std::string remoteAddress)
      : loop_(loop),
        site_(std::move(site)),
        stream_(loop, socket),
        remoteAddress_(std::move(remoteAddress)) {}

  Task<> Serve();
  void StartReadingBody(Piece& piece);

  void Look(Moment now) override;
  void ShutDown() override;
  void Cut() override;

 private:
  Task<bool> startTls();
  Task<bool> serveRequest();
  Task<bool> waitForBeginning();
  Task<bool> readHead();
  Request takeRequest();
  Task<> readShortBody(Request& request);
  Task<bool> awaitRoom();
  Task<Answer> runOnWorker(Request request);
  Task<Result<std::string>> readBody();
  Task<Result<std::string>> readPiece();
  Task<bool> write(const Response& response, bool withBody, bool keep);
  Task<bool> writeFile(const Response& response, bool withBody, bool keep);
  std::string headOf(const Response& response, std::size_t size, bool keep) const;
  void finishLater(Answer response) const;
  void takeSeat();
  void leaveSeat();
  bool crowdsOutOthers(Moment now) const;
  bool mustMakeRoom(Moment now);
  void allow(std::chrono::milliseconds time, std::chrono::milliseconds timeWhenFull);
  bool isBetweenRequests() { return idle_ && served_ && !stream_.Peek(); }

  Loop& loop_;
  const std::shared_ptr<const Site> site_;
  Stream stream_;
  const std::string remoteAddress_;
  std::shared_ptr<Door> door_;
  RequestParser parser_;
  std::optional<Newcomer> newcomer_;  // until the first request has arrived
  bool idle_ = false;  // waits for the next request to begin
  bool served_ = false;  // has served at least one request
  bool isSendingLongBody_ = false;
  Moment deadlineWhenFull_ = Moment::max();
  std::move_only_function<void(Answer)> answered_;  // set while a worker has the request
  Context caller_;  // Request::Caller of the latest request that a worker got
  Context untilStop_;  // Request::UntilStop of that request
  Moment queued_;  // when that request was handed to the workers
  bool hasSeat_ = false;  // the request's body may take as long as it needs
  bool isBodyAwaited_ = false;  // the worker is blocked until more of the body arrives
};

// Lets a handler block on its worker thread while the loop reads the body.
class Incoming final : public BodyReader {
 public:
  Incoming(HttpConnection& connection, std::shared_ptr<Door> door)
      : connection_(connection), door_(std::move(door)) {}

  Result<std::string> ReadSome() override {
    Piece piece;
    if (!door_->Post([&] { connection_.StartReadingBody(piece); })) return Fail("connection closed");
    return piece.get_future().get();
  }

 private:
  HttpConnection& connection_;  // only while the door is open
  const std::shared_ptr<Door> door_;
};

Task<> HttpConnection::Serve() {
  door_ = std::make_shared<Door>(loop_, weak_from_this());
  const Presence presence(loop_, *this, *door_);
  newcomer_.emplace(loop_, *this, NetworkOf(remoteAddress_), site_->MostNewcomers());
  if (site_->Options.Tls && !co_await startTls()) co_return;
  while (co_await serveRequest()) {
  }
}

// Leaves the stream as it is for a client that begins with a plain request.
Task<bool> HttpConnection::startTls() {
  constexpr char handshake = 0x16;
  if (!co_await waitForBeginning()) co_return false;
  if (stream_.Peek() != handshake) co_return true;
  auto context = site_->Options.Tls->Current();
  co_return co_await stream_.StartTls(std::move(context));
}

// Returns whether another request may follow.
Task<bool> HttpConnection::serveRequest() {
  if (!co_await readHead()) co_return false;
  Request request = takeRequest();
  if (const auto redirect = sendToHttps(site_->Options, request)) {
    co_await write(*redirect, true, false);
    co_return false;
  }
  newcomer_.reset();
  const bool withBody = request.Method != "HEAD";
  const std::optional<WebSocketAnswer> agreed = agreeOnWebSocket(request);
  if (site_->Options.HasShortBody(request)) co_await readShortBody(request);

  Answer response;
  if (site_->Options.AnsweredAtOnce(request)) response = callHandler(*site_, request);
  else if (!co_await awaitRoom()) response = tooBusy();
  else response = co_await runOnWorker(std::move(request));
  served_ = true;
  if (!response) co_return false;

  if (response->Upgraded && agreed) {
    auto socket = std::make_shared<WebSocketConnection>(loop_, std::move(stream_), agreed->Packs);
    co_await socket->Serve(agreed->Head, response->Upgraded);
    co_return false;
  }
  if (response->Upgraded) response = answerWith(Bare(400));
  const bool keep = parser_.Done() && parser_.KeepsAlive() && !loop_.Stopping;
  isSendingLongBody_ = response->LongBody != nullptr;
  const bool open = co_await write(*response, withBody, keep) && keep;
  isSendingLongBody_ = false;
  finishLater(std::move(response));
  co_return open;
}

void HttpConnection::finishLater(Answer response) const {
  if (!response->DeleteFile && !response->AfterSending) return;
  site_->Workers.Post([response = std::move(response)] { finish(*response); });
}

// Waits for the first byte of a TLS handshake or a request, then starts the HeadLimit timeout.
Task<bool> HttpConnection::waitForBeginning() {
  const ServerOptions& options = site_->Options;
  const auto patience = loop_.Stopping ? lastChance : served_ ? options.IdleLimit : options.HeadLimit;
  allow(patience, options.HeadLimitWhenFull);
  idle_ = true;
  const bool begins = co_await stream_.WaitForBytes();
  idle_ = false;
  allow(options.HeadLimit, options.HeadLimitWhenFull);
  co_return begins;
}

Task<bool> HttpConnection::readHead() {
  parser_.StartAnew();
  if (!co_await waitForBeginning()) co_return false;
  std::optional<LongHead> longHead;
  for (;;) {
    const auto used = parser_.Feed(stream_.Pending());
    if (!used) {
      const Response malformed = Bare(400);
      co_await write(malformed, true, false);
      co_return false;
    }
    stream_.Use(*used);
    if (parser_.HasHead()) co_return true;
    if (!longHead && parser_.HeadSize() + stream_.Pending().size() >= usualHead)
      longHead.emplace(loop_, *this);
    if (!co_await stream_.ReadMore()) co_return false;
  }
}

Request HttpConnection::takeRequest() {
  deadlineWhenFull_ = Moment::max();
  Request request = parser_.TakeRequest();
  request.RemoteAddress = remoteAddress_;
  request.OverTls = stream_.OverTls();
  request.VerifiedClient = stream_.VerifiedClient();
  request.Body = parser_.TakeBody();
  if (!parser_.Done()) request.Incoming = std::make_shared<Incoming>(*this, door_);
  return request;
}

// Anybody may send a short body, so its pieces don't extend the deadline.
Task<> HttpConnection::readShortBody(Request& request) {
  request.Incoming = nullptr;
  const ServerOptions& options = site_->Options;
  allow(options.ShortBodyLimit, options.HeadLimitWhenFull);
  while (!parser_.Done() && !request.BodyFault && request.Body.size() <= options.ShortLength) {
    const auto piece = co_await readPiece();
    if (piece) request.Body += *piece;
    else request.BodyFault = piece.error();
  }
  if (request.Body.size() > options.ShortLength) request.BodyFault = BodyTooLong();
  deadlineWhenFull_ = Moment::max();
}

// Returns false if too many bytes are on their way to slow readers for too long.
Task<bool> HttpConnection::awaitRoom() {
  if (!site_->Outbox.IsFull()) co_return true;
  stream_.AllowAnyTime();
  const Moment end = std::chrono::steady_clock::now() + site_->Options.RoomLimit;
  Timer pause(loop_.Context);
  while (site_->Outbox.IsFull() && !loop_.Stopping && std::chrono::steady_clock::now() < end) {
    pause.expires_after(pauseWhileFull);
    co_await pause.async_wait(awaited);
  }
  co_return !site_->Outbox.IsFull();
}

Task<Answer> HttpConnection::runOnWorker(Request request) {
  stream_.AllowAnyTime();
  caller_ = request.Caller;
  untilStop_ = request.UntilStop;
  if (loop_.Stopping) untilStop_.Cancel();
  queued_ = std::chrono::steady_clock::now();
  const auto initiate = [&](auto resume) {
    answered_ = std::move(resume);
    site_->Workers.Post([this, site = site_, door = door_, request = std::move(request)]() mutable {
      const Answer response = isInVain(request) ? tooBusy() : callHandler(*site, request);
      const auto deliver = [this, response] {
        if (answered_) std::exchange(answered_, nullptr)(response);
        else finishLater(response);
      };
      if (!door->Post(deliver)) finish(*response);
    });
  };
  asio::use_awaitable_t<Executor> token;
  Answer response = co_await asio::async_initiate<decltype(token), void(Answer)>(initiate, token);
  leaveSeat();
  co_return response;
}

void HttpConnection::StartReadingBody(Piece& piece) {
  takeSeat();
  isBodyAwaited_ = true;
  asio::co_spawn(loop_.Context, readBody(),
                 [self = shared_from_this(), &piece](std::exception_ptr, Result<std::string> body) {
                   self->isBodyAwaited_ = false;
                   if (!body || self->parser_.Done()) self->leaveSeat();
                   piece.set_value(std::move(body));
                 });
}

Task<Result<std::string>> HttpConnection::readBody() {
  stream_.Allow(site_->Options.StallLimit);
  auto piece = co_await readPiece();
  stream_.AllowAnyTime();
  co_return piece;
}

Task<Result<std::string>> HttpConnection::readPiece() {
  if (parser_.TakeExpectation()) co_await stream_.Write("HTTP/1.1 100 Continue\r\n\r\n");
  std::string body;
  while (body.empty() && !parser_.Done()) {
    if (!co_await stream_.ReadMore()) co_return Fail("unexpected EOF");
    const auto used = parser_.Feed(stream_.Pending());
    if (!used) co_return tl::unexpected(used.error());
    stream_.Use(*used);
    body = parser_.TakeBody();
  }
  co_return body;
}

Task<bool> HttpConnection::write(const Response& response, bool withBody, bool keep) {
  allow(site_->Options.StallLimit, site_->Options.SendLimitWhenFull);
  bool sent = false;
  if (response.File.empty()) {
    const std::string_view body =
        response.Lasting.empty() ? std::string_view(response.Body) : response.Lasting;
    const std::string head = headOf(response, body.size(), keep);
    sent = co_await stream_.Write(head, withBody ? body : std::string_view());
  } else {
    sent = co_await writeFile(response, withBody, keep);
  }
  if (sent && !keep) co_await stream_.Finish();
  co_return sent;
}

Task<bool> HttpConnection::writeFile(const Response& response, bool withBody, bool keep) {
  const Descriptor file(open(response.File.c_str(), O_RDONLY | O_CLOEXEC));
  struct stat state = {};
  if (!file || fstat(file.Get(), &state) != 0) {
    logger::Error("open {}: {}", response.File, std::generic_category().message(errno));
    const std::string head = headOf(Bare(500), 0, keep);
    co_return co_await stream_.Write(head);
  }
  const std::size_t size = state.st_size;
  const std::string head = headOf(response, size, keep);
  if (!co_await stream_.Write(head)) co_return false;
  std::string piece(std::min(size, filePiece), '\0');
  for (std::size_t sent = 0; withBody && sent < size;) {
    const ssize_t count = pread(file.Get(), piece.data(), piece.size(), sent);
    if (count <= 0) co_return false;  // the file was truncated meanwhile
    if (!co_await stream_.Write(std::string_view(piece).substr(0, count))) co_return false;
    sent += count;
  }
  co_return true;
}

std::string HttpConnection::headOf(const Response& response, std::size_t size, bool keep) const {
  const char* connection = !keep ? "close" : parser_.IsHttp10() ? "keep-alive" : "";
  return ResponseHead(response, size, loop_.Date, connection);
}

// There are seats for half of the workers. Who has one keeps it, so that a crowd can't end an upload.
void HttpConnection::takeSeat() {
  if (hasSeat_ || !answered_) return;
  hasSeat_ = ++site_->TakenSeats <= std::max<std::size_t>(site_->Workers.MostThreads() / 2, 1);
  if (!hasSeat_) --site_->TakenSeats;
}

void HttpConnection::leaveSeat() {
  if (std::exchange(hasSeat_, false)) --site_->TakenSeats;
}

// Whether the worker of this request must turn to others, as its body takes too long. The time in the
// workers' queue counts, or a long queue of slow senders would take a second for each.
bool HttpConnection::crowdsOutOthers(Moment now) const {
  return isBodyAwaited_ && !hasSeat_ && now > queued_ + bodyLimitWithoutSeat;
}

// Whether this connection must go because the server is full. Without this, a few thousand that send or read
// very slowly would keep everybody out.
bool HttpConnection::mustMakeRoom(Moment now) {
  if (isSendingLongBody_ && site_->Outbox.IsFull() && now > deadlineWhenFull_) return true;
  return site_->IsFull() && (isBetweenRequests() || now > deadlineWhenFull_);
}

void HttpConnection::allow(std::chrono::milliseconds time, std::chrono::milliseconds timeWhenFull) {
  stream_.Allow(time);
  deadlineWhenFull_ = std::chrono::steady_clock::now() + timeWhenFull;
}

void HttpConnection::Look(Moment now) {
  if (stream_.IsLate(now) || crowdsOutOthers(now) || mustMakeRoom(now)) Cut();
  else if (answered_ && stream_.IsGone()) caller_.Cancel();
}

// A request that has already arrived, or may come on a new connection, is still answered.
void HttpConnection::ShutDown() {
  untilStop_.Cancel();
  if (isBetweenRequests()) Cut();
  else if (idle_) stream_.Allow(lastChance);
}

void HttpConnection::Cut() {
  stream_.Cut();
  if (!answered_) return;
  caller_.Cancel();
  asio::post(loop_.Context, [self = shared_from_this(),
                             answered = std::exchange(answered_, nullptr)]() mutable { answered(nullptr); });
}

}  // namespace

Task<> ServeHttp(Loop& loop, std::shared_ptr<const Site> site, int socket, std::string remoteAddress) {
  auto connection = std::make_shared<HttpConnection>(loop, std::move(site), socket, std::move(remoteAddress));
  co_await connection->Serve();
}

}  // namespace web
