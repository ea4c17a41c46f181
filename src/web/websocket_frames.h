// The websocket protocol as bytes: the handshake's answer, frames to browsers and frames from them.
#pragma once

#include "web/http.h"

namespace web {

enum class Opcode : unsigned char { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

// A text as whole frames. The packed one goes to browsers that agreed on compression.
struct WebSocketText {
  std::string Plain;
  std::string Packed;
};

struct WebSocketAnswer {
  std::string Head;  // of the response that ends HTTP on the connection
  bool Packs = false;
};

// Fails when the request does not ask for a websocket properly.
Result<WebSocketAnswer> AcceptWebSocket(const Request& request);

std::string ControlFrame(Opcode opcode, std::string_view payload);
std::string CloseFrame(int code);

struct Frame {
  Opcode Kind = Opcode::Text;
  std::string Payload;  // as sent: packed texts stay packed
};

// Cuts the next frame off the front of the bytes. Nothing when it is not yet complete; a failure when the
// browser breaks the protocol or sends more than the limit at once.
Result<std::optional<Frame>> CutFrame(std::string_view& bytes, std::size_t limit);

}  // namespace web
