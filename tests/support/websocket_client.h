// A websocket client for servers on loopback.
#pragma once

#include "support/http_client.h"

namespace test {

class WebSocketClient {
 public:
  // Performs the handshake and stores the response in `Handshake`. With `packed`, offers compression.
  explicit WebSocketClient(std::uint16_t port, const std::string& path = "/ws",
                           const std::string& headers = "", bool packed = false);

  struct Frame {
    int Opcode = -1;  // -1: the connection is closed
    std::string Payload;
  };
  Frame ReadFrame();

  // Returns the next text message and skips other frames. Returns "" once the connection is closed.
  std::string ReadText();

  void Send(int opcode, const std::string& payload);

  Answer Handshake;
  Line Connection;
};

}  // namespace test
