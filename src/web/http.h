// Requests, responses and handlers.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/fields.h"
#include "base/threads/context.h"

namespace web {

struct Header {
  std::string Name;
  std::string Value;
};

// The part of a request body that has not been read yet.
class BodyReader {
 public:
  virtual ~BodyReader() = default;

  // Blocks until the next piece arrives. Returns "" at the end of the body.
  virtual Result<std::string> ReadSome() = 0;
};

// The request body exceeds its limit.
inline constexpr ErrorKind TooLong;

Error BodyTooLong();

// The contents of the session cookie; see web/sessions.h.
struct Session {
  std::int64_t UserId = 0;  // 0: nobody is logged in
  std::int64_t LoginEpoch = 0;
  std::string CsrfToken;

  bool operator==(const Session&) const = default;
};

struct Request {
  std::string Method;
  std::string Target;  // as sent: path and query
  std::vector<Header> Headers;
  std::string RemoteAddress;  // the other end of the connection, which may be a proxy
  bool OverTls = false;
  bool VerifiedClient = false;  // the client presented a certificate that a trusted CA signed

  std::string BasePath = "/";  // begins and ends with "/"
  std::string Pattern;  // of the route that matched, below the base path, such as "/clients/:email"
  std::map<std::string, std::string, std::less<>> Parameters;  // of the pattern, decoded

  std::string Body;  // complete only after ReadBody
  std::shared_ptr<BodyReader> Incoming;  // the rest of the body; null if nothing is left to read
  std::optional<Error> BodyFault;  // set once reading the body has failed
  std::size_t LongestBody = 10 << 20;  // that ReadBody accepts
  Context Caller;  // ends when the client disconnects or the server abandons the request

  // Ends like Caller, but also as soon as the server is to stop. For waits on other machines.
  Context UntilStop = Caller.WithCancel();

  std::vector<Issue> Issues;  // validation failures that the handler found in the body
  std::string Nonce;  // for script elements, in the response's Content-Security-Policy
  std::optional<Session> Login;  // access it through web::Sessions
  bool LoginChanged = false;  // set by web::Sessions when a new cookie must be sent
  bool ByToken = false;  // authenticated by an API token or a client certificate

  std::string_view Path() const { return std::string_view(Target).substr(0, Target.find('?')); }

  // Returns the first query parameter of that name, decoded, or "" if there is none.
  std::string Query(std::string_view name) const;

  // Returns the first header of that name, ignoring case, or "" if there is none.
  std::string_view GetHeader(std::string_view name) const;

  // Returns the values of all headers of that name, joined with ", ".
  std::string JoinedHeader(std::string_view name) const;

  // Returns "" if there is no such cookie.
  std::string_view Cookie(std::string_view name) const;

  // Reads the whole body into Body. Fails with TooLong if it exceeds LongestBody. After a failure, all
  // further reads fail.
  Result<void> ReadBody();

  // Streams a body of any length: returns the next piece, or "" at the end. Drains Body first.
  Result<std::string> ReadSome();
};

// Decodes a query string or a URL-encoded form, such as "a=1&b=x%20y".
Form ParseForm(std::string_view text);

struct WebSocketText;

// Frames and compresses a text message once, so that it can be sent to any number of websockets.
std::shared_ptr<const WebSocketText> MakeWebSocketText(std::string_view text);

// A handle to a websocket connection. Thread-safe, and no call blocks. It may outlive the connection; calls
// do nothing then.
class WebSocket {
 public:
  virtual ~WebSocket() = default;
  virtual void Send(std::shared_ptr<const WebSocketText> text) = 0;
  virtual void Ping() = 0;
  virtual void Close(int code) = 0;
  virtual bool Open() const = 0;
};

struct Response {
  int Status = 200;
  std::string ContentType = "application/json";  // no header when empty
  std::string Body;
  std::vector<Header> Headers;

  // How long repeats of the request, by their Idempotency-Key, get this answer. With 0 they are carried out.
  std::chrono::milliseconds KeptFor{};

  std::string_view Lasting;  // sent instead of Body, without a copy; must have static lifetime
  std::string File;  // the path of a file that is sent instead of Body
  bool DeleteFile = false;  // delete File after sending it
  std::function<void()> AfterSending;  // runs on a worker, even if the client disconnected early

  // If set, the connection is upgraded to a websocket and this callback receives it, on the I/O thread. A
  // request that is not a websocket handshake gets 400 instead.
  std::function<void(std::shared_ptr<WebSocket>)> Upgraded;
};

// A response without a body.
Response Bare(int status);

// Tells browsers, apps and proxies, old ones too, that they must not cache the response.
void KeepUncached(Response& response);

// A 307 response that must not be cached.
Response Redirect(std::string location);

// Plain blocking code, called on a worker thread.
using Handler = std::function<Response(Request&)>;

// A step around a handler: responds by itself or calls `next`.
using Middleware = std::function<Response(Request&, const Handler& next)>;

// Wraps the handler in the steps. The first step is the outermost.
Handler Around(std::vector<Middleware> steps, Handler handler);

// For example "Sun, 06 Nov 1994 08:49:37 GMT".
std::string HttpDate(std::int64_t unixSeconds);

// `connection` is the value of the Connection header, which is omitted if it is empty.
std::string ResponseHead(const Response& response, std::size_t bodySize, std::string_view date,
                         std::string_view connection);

}  // namespace web
