// The server's side of a websocket, frame by frame, for connections of a SmallServer.
#pragma once

#include "support/small_server.h"

namespace test {

// Answers the handshake and returns the request, or "" if none came.
std::string OpenWebSocket(Peer& peer);

// The same for a request that is read already.
void AcceptWebSocket(Peer& peer, const std::string& request);

// Returns the first byte of the client's next frame and its payload, or "" if the connection closes.
std::string ReadFrame(Peer& peer);

// Sends a whole message with this opcode: 1 for a text, 8 to close, 9 for a ping.
void WriteFrame(Peer& peer, int opcode, const std::string& payload);

}  // namespace test
