#include "core/connections/visits.h"

namespace core {
namespace {

// Removes everything up to the end of the separator, and returns what stood before it.
std::optional<std::string_view> cut(std::string_view& text, std::string_view separator) {
  const std::size_t at = text.find(separator);
  if (at == text.npos) return std::nullopt;
  const std::string_view part = text.substr(0, at);
  text.remove_prefix(at + separator.size());
  return part;
}

bool skip(std::string_view& text, std::string_view prefix) {
  const bool has = text.starts_with(prefix);
  if (has) text.remove_prefix(prefix.size());
  return has;
}

// "198.51.100.7:41900" or "[fe80::7%eth0]:41900"
net::Endpoint readSource(std::string_view text) {
  const std::size_t zone = text.find('%');
  if (zone == text.npos) return net::Endpoint::Parse(text).value_or(net::Endpoint());
  const std::string_view end = text.substr(std::min(text.find(']', zone), text.size()));
  return net::Endpoint::Parse(std::string(text.substr(0, zone)).append(end)).value_or(net::Endpoint());
}

// Returns "in-443" for a way such as "in-443 >> direct", whose tags may contain spaces, and nullopt for any
// other text.
std::optional<std::string_view> inboundIn(std::string_view way) {
  std::size_t end = way.npos;
  for (const std::string_view arrow : {" >> ", " -> ", " ==> "}) end = std::min(end, way.find(arrow));
  if (end == way.npos) return std::nullopt;
  return way.substr(0, end);
}

// Returns the inbound of the way in brackets with which the text ends, or nullopt if it ends otherwise. The
// tags of outbounds may look like such a way themselves, as in "[in-443 >> relay [DE -> NL]]", and the
// visited site's name is any text.
std::optional<std::string_view> inboundAtEnd(std::string_view text) {
  if (!text.ends_with(']')) return std::nullopt;
  text.remove_suffix(1);
  std::optional<std::string_view> last;
  for (std::size_t at = text.rfind(" ["); at != text.npos; at = text.substr(0, at).rfind(" [")) {
    const auto inbound = inboundIn(text.substr(at + 2));
    if (!inbound) continue;
    const std::string_view rest = text.substr(at + 2 + inbound->size());
    if (std::ranges::count(rest, '[') == std::ranges::count(rest, ']')) return inbound;
    if (!last) last = inbound;
  }
  return last;
}

// Reads what all accepted connections have. Removes that from the line, up to the site.
std::optional<AccessLine> readStart(std::string_view& line) {
  if (!cut(line, " ") || !cut(line, " ") || !skip(line, "from ")) return std::nullopt;  // the date and time
  std::string_view source = cut(line, " accepted ").value_or(" ");
  if (source.contains(' ')) return std::nullopt;
  AccessLine read{.IsDatagram = skip(source, "udp:")};
  if (!read.IsDatagram) skip(source, "tcp:");
  read.From = readSource(source);
  return read;
}

}  // namespace

// What the core itself has written last is the way and the client's name. The site before it is the client's
// choice, and may look like both.

std::optional<AccessLine> ReadAccessLine(std::string_view line) {
  constexpr std::string_view before = " email: ";
  auto read = readStart(line);
  const std::size_t email = line.rfind(before);
  if (!read || email == line.npos || inboundAtEnd(line.substr(email + before.size() - 1)))
    return std::nullopt;
  const auto inbound = inboundAtEnd(line.substr(0, email));
  if (!inbound) return std::nullopt;
  read->InboundTag = *inbound;
  read->Name = line.substr(email + before.size());
  return read;
}

std::string_view InboundTagIn(std::string_view line) {
  if (const auto read = ReadAccessLine(line)) return read->InboundTag;
  return readStart(line) ? inboundAtEnd(line).value_or("") : "";
}

}  // namespace core
