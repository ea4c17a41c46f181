// What a handler gets and what it answers.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/fields.h"

namespace web {

struct Header {
  std::string Name;
  std::string Value;
};

// A body as it comes in.
class BodyReader {
 public:
  virtual ~BodyReader() = default;
  virtual Result<std::string> ReadSome() = 0;  // waits for the next piece; "" at the end
};
inline constexpr ErrorKind TooLong;
Error BodyTooLong();

// What a browser's cookie says about its user; see web/sessions.h.
struct Session {
  std::int64_t UserId = 0;  // 0: nobody is logged in
  std::int64_t LoginEpoch = 0;
  std::string CsrfToken;

  bool operator==(const Session&) const = default;
};

struct Request {
  static constexpr std::size_t LongestBody = 10 << 20;

  std::string Method;
  std::string Target;  // as sent: path and query
  std::vector<Header> Headers;
  std::string RemoteAddress;  // the other end of the connection, which may be a proxy
  bool OverTls = false;
  bool VerifiedClient = false;  // showed a certificate that the listener's authority vouches for

  std::string BasePath = "/";  // begins and ends with "/"
  std::string Pattern;  // of the route that matched, below the base path, such as "/clients/:email"
  std::map<std::string, std::string, std::less<>> Parameters;  // of the pattern, decoded

  std::string Body;  // once ReadBody was called
  std::shared_ptr<BodyReader> Incoming;  // what is still to be read, if anything
  std::optional<Error> BodyFault;  // why the rest will never come
  Context Caller;  // ends when the caller goes away or the server gives up on the request

  std::vector<Issue> Issues;  // that a handler found in the body
  std::string Nonce;  // lets a script element pass the content security policy of this answer
  std::optional<Session> Login;  // use both through web::Sessions
  bool LoginChanged = false;
  bool ByToken = false;  // the caller is a program that showed a token or certificate

  std::string_view Path() const { return std::string_view(Target).substr(0, Target.find('?')); }
  std::string Query(std::string_view name) const;  // decoded, "" when absent
  std::string_view GetHeader(std::string_view name) const;  // "" when absent
  std::string JoinedHeader(std::string_view name) const;  // all headers of that name as one list
  std::string_view Cookie(std::string_view name) const;  // "" when absent

  // A body is read when one of these is called. The first keeps it in Body, and fails with TooLong when there
  // is more; the second answers the next piece of a body of any length, "" at its end. A failure is final.
  Result<void> ReadBody(std::size_t limit = LongestBody);
  Result<std::string> ReadSome();
};

// "a=1&b=x%20y" as decoded pairs.
Form ParseForm(std::string_view text);

// A text for websockets, made once and sent to many.
struct WebSocketText;
std::shared_ptr<const WebSocketText> MakeWebSocketText(std::string_view text);

// A connection that became a websocket. Any thread may use it; nothing happens once it is closed.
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

  std::string_view Lasting;  // sent in place of the body; lives as long as the process
  std::string File;  // the same for a file
  bool DeleteFile = false;  // once it was sent
  std::function<void()> AfterSending;  // on a worker, whether or not the caller got everything

  // The connection becomes a websocket, which is handed over here.
  std::function<void(std::shared_ptr<WebSocket>)> Upgraded;
};

// An answer without a body.
Response Bare(int status);
Response Redirect(std::string location);  // 307, never cached

// Plain blocking code, called on a worker thread.
using Handler = std::function<Response(Request&)>;

// A step around a handler: answers itself or calls the next.
using Middleware = std::function<Response(Request&, const Handler& next)>;

// The steps in their order around the handler.
Handler Around(std::vector<Middleware> steps, Handler handler);

}  // namespace web
