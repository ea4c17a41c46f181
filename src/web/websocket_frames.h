// The wire format of websockets: the handshake response, and frames to and from the client.
#pragma once

#include "web/http.h"

namespace web {

enum class Opcode : unsigned char { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

// A text message as ready-made frames.
struct WebSocketText {
  std::string Plain;
  std::string Packed;  // for clients that negotiated compression; equal to Plain for short texts
};

struct WebSocketAnswer {
  std::string Head;  // the "101 Switching Protocols" response
  bool Packs = false;  // whether permessage-deflate was negotiated
};

// Fails if the request is not a valid websocket handshake.
Result<WebSocketAnswer> AcceptWebSocket(const Request& request);

std::string ControlFrame(Opcode opcode, std::string_view payload);
inline constexpr int GoingAway = 1001;  // a code for CloseFrame
std::string CloseFrame(int code);

struct Frame {
  Opcode Kind = Opcode::Text;
  std::string Payload;  // unmasked, but not decompressed
};

// Parses the next frame and removes it from the front of `bytes`. Returns nullopt if the frame is incomplete.
// Fails if it is not masked or its payload exceeds `limit`.
Result<std::optional<Frame>> CutFrame(std::string_view& bytes, std::size_t limit);

}  // namespace web
