#include "base/host_port.h"

#include <fmt/format.h>

std::string_view WithoutBrackets(std::string_view host) {
  host.remove_prefix(std::min(host.find_first_not_of("[]"), host.size()));
  return host.substr(0, host.find_last_not_of("[]") + 1);
}

std::string JoinHostPort(std::string_view host, std::int64_t port) {
  host = WithoutBrackets(host);
  return host.contains(':') ? fmt::format("[{}]:{}", host, port) : fmt::format("{}:{}", host, port);
}
