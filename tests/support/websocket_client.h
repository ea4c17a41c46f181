// A browser's end of a websocket to this machine.
#pragma once

#include "support/http_client.h"

namespace test {

class WebSocketClient {
 public:
  // Head then holds the answer to the handshake; packed texts are accepted when asked for.
  explicit WebSocketClient(std::uint16_t port, const std::string& path = "/ws",
                           const std::string& headers = "", bool packed = false);

  struct Frame {
    int Opcode = -1;  // -1: the connection is closed
    std::string Payload;
  };
  Frame ReadFrame();
  std::string ReadText();  // passes over everything else; "" once the connection is closed
  void Send(int opcode, const std::string& payload);

  Answer Handshake;
  Line Connection;
};

}  // namespace test
