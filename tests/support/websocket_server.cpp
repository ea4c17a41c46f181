/*
 * Plays the server in a websocket connection: it answers the upgrade request with the key's
 * digest, then reads masked frames and writes unmasked ones. The handshake has to come first,
 * since both directions change from HTTP lines to binary frames after it.
 */
#include "support/websocket_server.h"

#include <openssl/sha.h>

#include "base/encoding/encoding.h"

namespace test {
namespace {

std::string acceptedKey(const std::string& request) {
  // 19 is the length of the searched text, so the key starts right behind it.
  const std::size_t begin = request.find("Sec-WebSocket-Key: ") + 19;
  const std::string text =
      request.substr(begin, request.find("\r\n", begin) - begin) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  unsigned char digest[SHA_DIGEST_LENGTH];
  SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
  return Base64Encode({reinterpret_cast<const char*>(digest), sizeof digest});
}

// Puts the highest byte first: 300 in two bytes becomes 1, 44.
std::string bigEndian(std::size_t number, int bytes) {
  std::string text;
  for (int i = bytes - 1; i >= 0; --i) text += static_cast<char>(number >> (8 * i));
  return text;
}

}  // namespace

std::string OpenWebSocket(Peer& peer) {
  const std::string request = peer.ReadRequest().value_or("");
  if (!request.empty()) AcceptWebSocket(peer, request);
  return request;
}

void AcceptWebSocket(Peer& peer, const std::string& request) {
  peer.Write("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n" +
             ("Sec-WebSocket-Accept: " + acceptedKey(request)) + "\r\n\r\n");
}

std::string ReadFrame(Peer& peer) {
  const std::string head = peer.Read(2);
  if (head.size() < 2) return "";
  // A client sets the top bit to announce its mask, so it must be cleared to get the length.
  std::size_t size = head[1] & 127;
  if (size >= 126) {
    const std::string length = peer.Read(size == 126 ? 2 : 8);
    size = 0;
    for (const char byte : length) size = size << 8 | static_cast<unsigned char>(byte);
  }
  // The mask follows the extended length, so it can't be read any earlier.
  const std::string mask = peer.Read(4);
  std::string payload = peer.Read(size);
  for (std::size_t i = 0; i < payload.size(); ++i) payload[i] ^= mask[i % 4];
  // The first byte still has its final bit: a whole text message "hi" returns 0x81 followed by
  // "hi".
  return head[0] + payload;
}

void WriteFrame(Peer& peer, int opcode, const std::string& payload) {
  const std::size_t size = payload.size();
  // The shortest form is required: 125 takes one byte, 126 takes 0x7E and two, and 65536 takes
  // 0x7F and eight.
  const std::string length = size < 126       ? bigEndian(size, 1)
                             : size <= 0xFFFF ? '\x7E' + bigEndian(size, 2)
                                              : '\x7F' + bigEndian(size, 8);
  peer.Write(static_cast<char>(0x80 | opcode) + length + payload);
}

}  // namespace test
