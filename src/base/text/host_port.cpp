/*
 * A colon alone tells the hosts apart: a host that contains one is taken for an IPv6 address and
 * gets brackets.
 */
#include "base/text/host_port.h"

#include <fmt/format.h>

std::string_view WithoutBrackets(std::string_view host) {
  // A host of nothing but brackets becomes empty, as min turns npos into the size.
  host.remove_prefix(std::min(host.find_first_not_of("[]"), host.size()));
  return host.substr(0, host.find_last_not_of("[]") + 1);
}

std::string Bracketed(std::string_view host) {
  host = WithoutBrackets(host);
  return host.contains(':') ? fmt::format("[{}]", host) : std::string(host);
}

std::string JoinHostPort(std::string_view host, std::int64_t port) {
  return fmt::format("{}:{}", Bracketed(host), port);
}

std::optional<HostPort> SplitHostPort(std::string_view text) {
  const std::size_t colon = text.rfind(':');
  if (colon == text.npos) return std::nullopt;
  const std::string_view host = text.substr(0, colon);
  const std::string_view port = text.substr(colon + 1);
  if (host.starts_with('[') && host.ends_with(']')) return HostPort{host.substr(1, host.size() - 2), port};
  // Without brackets, a second colon leaves the port undecidable, so "::1" gives nullopt.
  if (host.contains(':')) return std::nullopt;
  return HostPort{host, port};
}
