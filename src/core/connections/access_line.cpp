#include "core/connections/access_line.h"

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

// "in-443 >> direct", or "->" or "==>" between the tags, which may contain spaces.
std::string_view inboundIn(std::string_view way) {
  std::size_t end = way.npos;
  for (const std::string_view arrow : {" >> ", " -> ", " ==> "}) end = std::min(end, way.find(arrow));
  return way.substr(0, end);
}

// Reads what all accepted connections have, and returns the rest of the line in `end`.
std::optional<AccessLine> readStart(std::string_view line, std::string_view& end) {
  if (!cut(line, " ") || !cut(line, " ") || !skip(line, "from ")) return std::nullopt;  // the date and time
  std::string_view source = cut(line, " accepted ").value_or(" ");
  if (source.contains(' ') || !cut(line, " [")) return std::nullopt;
  const auto way = cut(line, "]");
  if (!way) return std::nullopt;
  AccessLine read{.InboundTag = inboundIn(*way), .IsDatagram = skip(source, "udp:")};
  if (!read.IsDatagram) skip(source, "tcp:");
  read.From = readSource(source);
  end = line;
  return read;
}

}  // namespace

std::optional<AccessLine> ReadAccessLine(std::string_view line) {
  constexpr std::string_view before = " email: ";
  std::string_view end;
  auto read = readStart(line, end);
  const std::size_t email = end.rfind(before);
  if (!read || email == end.npos) return std::nullopt;
  read->Name = end.substr(email + before.size());
  return read;
}

std::string_view InboundTagIn(std::string_view line) {
  std::string_view end;
  const auto read = readStart(line, end);
  return read ? read->InboundTag : std::string_view();
}

}  // namespace core
