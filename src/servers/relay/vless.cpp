#include "servers/relay/vless.h"

#include "base/encoding/hash.h"

// Datagrams travel in the frames of the core's multiplexing, as the only session of their connection. The
// first frame may name an id with which the session can go on over another connection. It names none, so that
// the core closes the session's port together with the connection, and not minutes later.

namespace servers {
namespace {

constexpr char version = 0;
constexpr char noAddons = 0;
constexpr char forDatagrams = 3;
constexpr char toTarget = 1;
constexpr AddressTypes types{.Name = 2, .IPv4 = 1, .IPv6 = 3};

constexpr char begins = 1;
constexpr char goesOn = 2;
constexpr char ends = 3;
constexpr char withPayload = 1;
constexpr char overUdp = 2;

// The port comes first here.
void appendTarget(std::string& bytes, const Address& target) {
  AppendShort(bytes, target.Port);
  AppendHost(bytes, target, types);
}

}  // namespace

std::string RelayId(const std::string& secret, std::int64_t row, const std::string& email) {
  std::string id = HmacSha256(secret, row > 0 ? std::to_string(row) : email).substr(0, 16);
  id[6] = id[7] = 0;  // the core takes them for a route that rules may ask for
  return id;
}

std::string VlessRequest(const std::string& id, const std::optional<Address>& target) {
  std::string request = version + id + noAddons;
  request += target ? toTarget : forDatagrams;
  if (target) appendTarget(request, *target);
  return request;
}

void AppendDatagram(std::string& bytes, DatagramPlace place, const Address& target,
                    std::string_view payload) {
  std::string head{0, 0, place == DatagramPlace::First ? begins : goesOn, withPayload, overUdp};
  appendTarget(head, target);
  AppendShort(bytes, static_cast<std::uint16_t>(head.size()));
  bytes += head;
  AppendShort(bytes, static_cast<std::uint16_t>(payload.size()));
  bytes += payload;
}

Result<RelayedFrame> ReadRelayedFrame(std::string_view bytes) {
  FieldReader reader(bytes);
  FieldReader head(reader.Bytes(reader.Short()));
  if (reader.IsCutShort()) return RelayedFrame();
  head.Short();  // the session
  RelayedFrame frame{.IsEnd = head.Byte() == ends};
  const bool hasPayload = head.Byte() & withPayload;
  if (head.IsCutShort()) return Fail("the core sends frames without a head");
  if (!frame.IsEnd && !head.Rest().empty() && head.Byte() == overUdp) {
    const std::uint16_t port = head.Short();
    frame.Source = head.ReadHost(types);
    if (!frame.Source) return Fail("the core sends a datagram from nowhere");
    frame.Source->Port = port;
  }
  if (hasPayload) frame.Payload = reader.Bytes(reader.Short());
  if (reader.IsCutShort()) return RelayedFrame();
  frame.Size = bytes.size() - reader.Rest().size();
  return frame;
}

}  // namespace servers
