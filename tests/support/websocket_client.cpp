/*
 * Speaks the client's side of the websocket protocol over a plain connection. The constructor
 * sends the upgrade request and reads the answer, after which frames follow on the same
 * connection. ReadText is built on ReadFrame, which unpacks compressed payloads.
 */
#include "support/websocket_client.h"

#include <zlib.h>

namespace test {
namespace {

std::string unpack(std::string bytes) {
  // A sender of permessage-deflate cuts these four bytes off the end of each message, and inflate
  // needs them back to put out everything.
  bytes += std::string("\0\0\xff\xff", 4);
  z_stream stream = {};
  // Negative window bits mean raw deflate data, without a zlib header or checksum.
  inflateInit2(&stream, -MAX_WBITS);
  std::string text(64 << 20, '\0');
  stream.next_in = reinterpret_cast<Bytef*>(bytes.data());
  stream.avail_in = bytes.size();
  stream.next_out = reinterpret_cast<Bytef*>(text.data());
  stream.avail_out = text.size();
  inflate(&stream, Z_SYNC_FLUSH);
  text.resize(stream.total_out);
  inflateEnd(&stream);
  return text;
}

}  // namespace

WebSocketClient::WebSocketClient(std::uint16_t port, const std::string& path, const std::string& headers,
                                 bool packed)
    : Connection(port) {
  Connection.Send(
      fmt::format("GET {} HTTP/1.1\r\nHost: localhost:{}\r\nConnection: keep-alive, Upgrade\r\n"
                  "Upgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
                  "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n{}{}\r\n",
                  path, port, packed ? "Sec-WebSocket-Extensions: permessage-deflate\r\n" : "", headers));
  Handshake = Connection.ReadAnswer();
}

WebSocketClient::Frame WebSocketClient::ReadFrame() {
  const std::string head = Connection.Read(2);
  if (head.size() < 2) return {};
  // A server doesn't mask its frames, so this byte is the bare length. The value 126 announces two
  // more length bytes and 127 eight: 126, 1, 0 stands for 256.
  std::size_t size = static_cast<unsigned char>(head[1]);
  if (size >= 126) {
    const std::string length = Connection.Read(size == 126 ? 2 : 8);
    size = 0;
    for (const unsigned char byte : length) size = size << 8 | byte;
  }
  Frame frame{.Opcode = head[0] & 0x0f, .Payload = Connection.Read(size)};
  // This bit marks a compressed message.
  if (head[0] & 0x40) frame.Payload = unpack(std::move(frame.Payload));
  return frame;
}

std::string WebSocketClient::ReadText() {
  for (;;) {
    Frame frame = ReadFrame();
    if (frame.Opcode == 1 || frame.Opcode < 0) return frame.Payload;
  }
}

void WebSocketClient::Send(int opcode, const std::string& payload) {
  const std::string mask = "mask";
  // The payload must have at most 125 bytes, as its length shares this byte with the mask bit.
  std::string bytes{static_cast<char>(0x80 | opcode), static_cast<char>(0x80 | payload.size())};
  bytes += mask;
  for (std::size_t i = 0; i < payload.size(); ++i) bytes += static_cast<char>(payload[i] ^ mask[i % 4]);
  Connection.Send(bytes);
}

}  // namespace test
