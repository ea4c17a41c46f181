#include "core/config/dialers.h"

#include "base/json/json_members.h"

namespace core {
namespace {

void collect(const json::value& stream, std::vector<std::string_view>& dialers) {
  const json::object* members = stream.if_object();
  if (!members) return;
  for (const auto& [key, value] : *members)
    if (const std::string_view tag = TextOf(&value); key == "dialerProxy" && !tag.empty())
      dialers.push_back(tag);
    else collect(value, dialers);
}

}  // namespace

std::vector<std::string_view> DialersOf(const json::value& outbound) {
  std::vector<std::string_view> dialers;
  if (const std::string_view tag = FindText(At(outbound, "proxySettings"), "tag"); !tag.empty())
    dialers.push_back(tag);
  collect(At(outbound, "streamSettings"), dialers);
  return dialers;
}

}  // namespace core
