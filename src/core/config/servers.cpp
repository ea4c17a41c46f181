#include "core/config/servers.h"

#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"

namespace core {

std::string Destination::Text() const { return JoinHostPort(Host, Port); }

std::vector<Destination> ServersOf(const json::value& outbound) {
  std::vector<Destination> servers;
  const auto add = [&](const json::value& server) {
    const std::int64_t port = IntegerOf(At(server, "port"));
    if (const std::string_view host = FindText(server, "address"); port > 0 && !host.empty())
      servers.push_back({std::string(WithoutBrackets(host)), port});
    if (const auto endpoint = SplitHostPort(FindText(server, "endpoint")))
      servers.push_back({std::string(endpoint->Host), ParseInteger(endpoint->Port).value_or(0)});
  };
  const json::value& settings = At(outbound, "settings");
  add(settings);
  for (const char* list : {"vnext", "servers", "peers"})
    for (const json::value& server : Elements(settings, list)) add(server);
  return servers;
}

}  // namespace core
