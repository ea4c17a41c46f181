#include "model/protocols/forwarded_ports.h"

#include <algorithm>
#include <set>

#include "base/text/text.h"

namespace {

// Returns 0 if the text is not a port number.
std::int64_t portOf(std::string_view text) {
  const std::string port = Trim(text);
  return ParseNumber<std::uint16_t>(port.substr(port.starts_with('+'))).value_or(0);
}

}  // namespace

ForwardedPorts::ForwardedPorts(std::string_view text) {
  while (!text.empty()) {
    const std::string_view token = text.substr(0, text.find_first_of(",;"));
    text.remove_prefix(std::min(text.size(), token.size() + 1));
    const std::size_t hyphen = token.find('-');
    const Range range{portOf(token.substr(0, hyphen)),
                      portOf(hyphen == token.npos ? token : token.substr(hyphen + 1))};
    if (range.First > 0 && range.First <= range.Last) ranges_.push_back(range);
  }
}

bool ForwardedPorts::Include(std::int64_t port) const {
  return std::ranges::any_of(ranges_,
                             [&](const Range& range) { return range.First <= port && port <= range.Last; });
}

std::vector<std::int64_t> ForwardedPorts::expand(std::size_t most) const {
  std::set<std::int64_t> ports;
  for (const Range& range : ranges_)
    for (std::int64_t port = range.First; port <= range.Last && ports.size() < most; ++port)
      ports.insert(port);
  return {ports.begin(), ports.end()};
}
