// What a handler gets and what it answers.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/text.h"

namespace web {

struct Header {
  std::string Name;
  std::string Value;
};

// The body as it comes in. Nothing is read before a handler asks for it.
class BodyReader {
 public:
  virtual ~BodyReader() = default;
  virtual Result<std::string> ReadAll(std::size_t limit) = 0;  // TooLong beyond it
  virtual Result<void> ReadToFile(const std::string& path) = 0;
};
inline constexpr ErrorKind TooLong;

struct Request {
  std::string Method;
  std::string Target;  // as sent: path and query
  std::vector<Header> Headers;
  std::string RemoteAddress;
  bool OverTls = false;
  bool VerifiedClient = false;  // showed a certificate that the listener's authority vouches for

  std::string Pattern;  // of the route that matched, such as "/clients/:email"
  std::map<std::string, std::string, std::less<>> Parameters;  // of the pattern, decoded

  std::string Body;  // once a step has read it
  std::shared_ptr<BodyReader> Incoming;
  Context Caller;  // ends when the caller goes away or the server stops

  std::string_view Path() const { return std::string_view(Target).substr(0, Target.find('?')); }
  std::string Query(std::string_view name) const;  // decoded, "" when absent
  std::string_view GetHeader(std::string_view name) const;  // "" when absent
  std::string Cookie(std::string_view name) const;  // "" when absent
};

// A connection that became a websocket. Send any time from any thread; nothing happens once it is closed.
class WebSocket {
 public:
  virtual ~WebSocket() = default;
  virtual void Send(std::shared_ptr<const std::string> text) = 0;
  virtual void Close(int code) = 0;
  virtual bool Open() const = 0;
};

struct Response {
  int Status = 200;
  std::string ContentType = "application/json";
  std::string Body;
  std::vector<Header> Headers;

  std::string File;  // sent in place of the body
  bool DeleteFile = false;  // once it was sent
  std::function<void()> AfterSending;  // on a worker, whether or not the caller got everything

  // The connection becomes a websocket, which is handed over here.
  std::function<void(std::shared_ptr<WebSocket>)> Upgraded;
};

// Plain blocking code, called on a worker thread.
using Handler = std::function<Response(Request&)>;

// A step around a handler: answers itself or calls the next.
using Middleware = std::function<Response(Request&, const Handler& next)>;

}  // namespace web
