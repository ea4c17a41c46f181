#include "servers/amneziawg/dns_message.h"

#include "base/text/text.h"
#include "servers/relay/address.h"

namespace servers::amneziawg {
namespace {

constexpr std::uint16_t isReply = 0x8000;
constexpr std::uint16_t recursionDesired = 0x0100;
constexpr std::uint16_t codeMask = 0x000f;
constexpr std::uint16_t internet = 1;
constexpr std::size_t longestLabel = 63;
constexpr std::size_t longestName = 255;

// A name ends with an empty label, or with a pointer to the rest of it.
void skipName(FieldReader& reader) {
  while (!reader.IsCutShort()) {
    const std::uint8_t size = reader.Byte();
    if (size > longestLabel) reader.Byte();  // the second half of a pointer
    else reader.Bytes(size);
    if (size == 0 || size > longestLabel) return;
  }
}

}  // namespace

Result<std::string> DnsQuery(std::uint16_t id, const std::string& host, DnsType type) {
  std::string query;
  for (const std::uint16_t field :
       {id, recursionDesired, std::uint16_t{1}, std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0}})
    AppendShort(query, field);
  std::string name;
  for (const std::string& label : Split(host.ends_with('.') ? host.substr(0, host.size() - 1) : host, '.')) {
    if (label.empty() || label.size() > longestLabel)
      return Fail("dns name {}: a part of it has no valid length", Quoted(host));
    name += static_cast<char>(label.size());
    name += label;
  }
  if (name.size() >= longestName) return Fail("dns name {}: it is too long", Quoted(host));
  query += name + '\0';
  AppendShort(query, static_cast<std::uint16_t>(type));
  AppendShort(query, internet);
  return query;
}

std::optional<DnsReply> ReadDnsReply(std::string_view message, DnsType wanted) {
  FieldReader reader(message);
  DnsReply reply{.Id = reader.Short()};
  const std::uint16_t flags = reader.Short();
  const int questions = reader.Short();
  reply.Code = flags & codeMask;
  reply.Answers = reader.Short();
  reader.Bytes(4);  // the numbers of other records
  for (int i = 0; i < questions && !reader.IsCutShort(); ++i) {
    skipName(reader);
    reader.Bytes(4);
  }
  for (int i = 0; i < reply.Answers && !reader.IsCutShort(); ++i) {
    skipName(reader);
    const std::uint16_t type = reader.Short();
    reader.Bytes(6);  // class and lifetime
    const std::string_view data = reader.Bytes(reader.Short());
    const std::size_t size = wanted == DnsType::A ? 4 : 16;
    if (!reply.Address && type == static_cast<std::uint16_t>(wanted) && data.size() == size)
      reply.Address = net::Ip::FromBytes(data);
  }
  if (reader.IsCutShort() || !(flags & isReply)) return std::nullopt;
  return reply;
}

}  // namespace servers::amneziawg
