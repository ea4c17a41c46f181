// The client's end of a websocket.
//
//   const auto socket = TRY(net::WebSocket::Open(context, "wss://gateway.example.org/?v=10", proxy));
//   TRY(socket->Send(context, "hello"));
//   const std::string text = TRY(socket->Read(context.WithTimeout(40s)));
//
// Use it from one thread at a time. Pings are answered while a call waits. Destroying it closes the
// connection at once.
#pragma once

#include <memory>
#include <string>

#include "base/threads/context.h"

namespace net {

class WebSocket {
 public:
  // `proxy` is "" or what DialThroughSocks takes.
  static Result<std::unique_ptr<WebSocket>> Open(const Context& context, const std::string& url,
                                                 const std::string& proxy = "");
  virtual ~WebSocket() = default;

  // Returns the next message. If the context ends first, that fails with Expired or Cancelled and loses
  // nothing: a later call goes on where this one stopped. After any other error the socket is closed.
  virtual Result<std::string> Read(const Context& context) = 0;

  // Sends a text message. After an error the socket is closed.
  virtual Result<void> Send(const Context& context, const std::string& text) = 0;

  // The code with which the server has closed the socket, or 0.
  virtual int CloseCode() const = 0;
};

}  // namespace net
