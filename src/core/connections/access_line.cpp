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

struct Way {
  std::string_view Inbound;
  std::string_view Outbound;
  std::string_view Before = {};  // the text in front of its bracket
};

// Returns nullopt for any text but a way such as "in-443 >> direct", whose tags may contain spaces.
std::optional<Way> readWay(std::string_view text) {
  std::optional<Way> way;
  for (const std::string_view arrow : {" >> ", " -> ", " ==> "}) {
    const std::size_t at = text.find(arrow);
    if (at != text.npos && (!way || at < way->Inbound.size()))
      way = {text.substr(0, at), text.substr(at + arrow.size())};
  }
  return way;
}

// Returns the way in brackets with which the text ends, or nullopt if it ends otherwise. The tags of
// outbounds may look like such a way themselves, as in "[in-443 >> relay [DE -> NL]]", and the visited site's
// name is any text.
std::optional<Way> wayAtEnd(std::string_view text) {
  if (!text.ends_with(']')) return std::nullopt;
  text.remove_suffix(1);
  std::optional<Way> last;
  for (std::size_t at = text.rfind(" ["); at != text.npos; at = text.substr(0, at).rfind(" [")) {
    auto way = readWay(text.substr(at + 2));
    if (!way) continue;
    way->Before = text.substr(0, at);
    if (std::ranges::count(way->Outbound, '[') == std::ranges::count(way->Outbound, ']')) return way;
    if (!last) last = way;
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
  if (!read) return std::nullopt;
  std::optional<Way> way;
  const std::size_t email = line.rfind(before);
  if (email != line.npos && !wayAtEnd(line.substr(email + before.size() - 1)))
    way = wayAtEnd(line.substr(0, email));
  if (way) read->Name = line.substr(email + before.size());
  else way = wayAtEnd(line);
  if (!way) return std::nullopt;
  read->InboundTag = way->Inbound;
  read->OutboundTag = way->Outbound;
  read->Site = way->Before;
  return read;
}

}  // namespace core
