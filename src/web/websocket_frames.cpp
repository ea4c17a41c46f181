#include "web/websocket_frames.h"

#include <openssl/sha.h>
#include <zlib.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace web {
namespace {

constexpr unsigned char final = 0x80;
constexpr unsigned char packed = 0x40;
constexpr unsigned char masked = 0x80;
constexpr std::size_t worthDeflating = 256;

std::string frame(unsigned char first, std::string_view payload) {
  std::string bytes(1, static_cast<char>(first));
  const std::uint64_t size = payload.size();
  const int lengthBytes = size < 126 ? 0 : size <= 0xFFFF ? 2 : 8;
  bytes += static_cast<char>(lengthBytes == 0 ? size : lengthBytes == 2 ? 126 : 127);
  for (int i = lengthBytes - 1; i >= 0; --i) bytes += static_cast<char>(size >> (8 * i));
  bytes += payload;
  return bytes;
}

// Each message is compressed without shared context, so that one compressed frame serves every client.
std::string pack(std::string_view text) {
  z_stream stream = {};
  if (deflateInit2(&stream, 1, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) return {};
  std::string result(deflateBound(&stream, text.size()) + 16, '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  stream.avail_in = text.size();
  stream.next_out = BytesOf(result);
  stream.avail_out = result.size();
  deflate(&stream, Z_SYNC_FLUSH);
  result.resize(stream.total_out - 4);  // the receiver appends the flush marker again
  deflateEnd(&stream);
  return result;
}

bool lists(const Request& request, std::string_view header, std::string_view wanted) {
  for (const std::string& item : Split(request.JoinedHeader(header), ','))
    if (EqualIgnoringCase(Trim(item), wanted)) return true;
  return false;
}

// A client that limits the server's window size would need frames of its own, so it gets no compression.
bool offersPacking(const Request& request) {
  for (const std::string& offer : Split(request.JoinedHeader("Sec-WebSocket-Extensions"), ','))
    if (Trim(offer).starts_with("permessage-deflate") && !offer.contains("server_max_window_bits"))
      return true;
  return false;
}

std::string acceptKey(std::string_view key) {
  const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  unsigned char digest[SHA_DIGEST_LENGTH];
  SHA1(BytesOf(text), text.size(), digest);
  return Base64Encode({reinterpret_cast<const char*>(digest), sizeof digest});
}

}  // namespace

std::shared_ptr<const WebSocketText> MakeWebSocketText(std::string_view text) {
  const auto whole = static_cast<unsigned char>(final | static_cast<unsigned char>(Opcode::Text));
  WebSocketText result{.Plain = frame(whole, text)};
  result.Packed = text.size() < worthDeflating ? result.Plain : frame(whole | packed, pack(text));
  return std::make_shared<const WebSocketText>(std::move(result));
}

Result<WebSocketAnswer> AcceptWebSocket(const Request& request) {
  if (request.Method != "GET" || !lists(request, "Connection", "upgrade") ||
      !lists(request, "Upgrade", "websocket"))
    return Fail("not a websocket handshake");
  if (request.GetHeader("Sec-WebSocket-Version") != "13") return Fail("unsupported websocket version");
  const std::string_view key = request.GetHeader("Sec-WebSocket-Key");
  if (key.empty()) return Fail("'Sec-WebSocket-Key' header is missing");

  WebSocketAnswer answer{.Packs = offersPacking(request)};
  answer.Head = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n";
  answer.Head += "Sec-WebSocket-Accept: " + acceptKey(key) + "\r\n";
  if (answer.Packs)
    answer.Head +=
        "Sec-WebSocket-Extensions: permessage-deflate; server_no_context_takeover; "
        "client_no_context_takeover\r\n";
  // A browser that has named protocols gives up unless one of them is accepted.
  const std::string protocol = Trim(Split(request.JoinedHeader("Sec-WebSocket-Protocol"), ',').front());
  if (!protocol.empty()) answer.Head += "Sec-WebSocket-Protocol: " + protocol + "\r\n";
  answer.Head += "\r\n";
  return answer;
}

std::string ControlFrame(Opcode opcode, std::string_view payload) {
  return frame(final | static_cast<unsigned char>(opcode), payload.substr(0, 125));
}

std::string CloseFrame(int code) {
  return ControlFrame(Opcode::Close, std::string{static_cast<char>(code >> 8), static_cast<char>(code)});
}

Result<std::optional<Frame>> CutFrame(std::string_view& bytes, std::size_t limit) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
  if (bytes.size() < 2) return std::nullopt;
  if (!(byte(1) & masked)) return Fail("unmasked frame");
  std::uint64_t size = byte(1) & ~masked;
  const std::size_t lengthBytes = size == 126 ? 2 : size == 127 ? 8 : 0;
  const std::size_t head = 2 + lengthBytes + 4;
  if (bytes.size() < head) return std::nullopt;
  if (lengthBytes) size = 0;
  for (std::size_t i = 0; i < lengthBytes; ++i) size = size << 8 | byte(2 + i);
  if (size > limit) return Fail("message too large");
  if (bytes.size() < head + size) return std::nullopt;

  Frame frame{.Kind = static_cast<Opcode>(byte(0) & 0x0F), .Payload = std::string(bytes.substr(head, size))};
  for (std::size_t i = 0; i < size; ++i) frame.Payload[i] ^= bytes[head - 4 + i % 4];
  bytes.remove_prefix(head + size);
  return frame;
}

}  // namespace web
