#include "store/views/link_search.h"

#include <set>

#include "base/encoding/encoding.h"

namespace store {
namespace {

// How the parts of a link stand apart, and those of what it may hold in Base64: a configuration file or JSON,
// then Shadowsocks' method and password. A key may have any of these signs but blanks.
constexpr std::string_view separators[] = {" \t\r\n\"<>", ":", " \t\r\n\"<>/?&=#@:,;"};

bool isText(std::string_view bytes) {
  return std::ranges::none_of(bytes, [](unsigned char c) { return c < '\t' || (c > '\r' && c < ' '); });
}

// Adds the text and all that stands in it: an app's link may hold another one, encoded. Links have no more
// than a few such layers, and whoever makes up thousands doesn't get them read.
void addParts(const std::string& text, std::set<std::string>& parts, int layers = 12) {
  if (layers == 0 || text.empty() || !isText(text) || !parts.insert(text).second) return;
  addParts(UrlDecode(text), parts, layers - 1);
  addParts(Base64DecodeAny(text).value_or(""), parts, layers - 1);
  for (const std::string_view signs : separators)
    for (std::size_t start = 0; start < text.size();) {
      const std::size_t end = std::min(text.find_first_of(signs, start), text.size());
      addParts(text.substr(start, end - start), parts, layers - 1);
      start = end + 1;
    }
}

}  // namespace

bool IsLink(std::string_view text) { return text.contains("://"); }

Sql IsLinkOf(const db::Handle& handle, const std::string& link) {
  std::set<std::string> parts;
  addParts(link, parts);
  const std::string list = db::List(std::vector(parts.begin(), parts.end()));
  const auto member = [&](const char* name) { return db::JSONFieldText(handle, "client.value", name); };
  Sql any;
  any.Add(
      "(c.id IN (SELECT client_id FROM client_inbounds WHERE " + db::In(handle, "password_override") + ")",
      list);
  any.Add(fmt::format(
              " OR c.email IN (SELECT {} {} WHERE inbounds.protocol IN ('wireguard', 'amneziawg') AND {})",
              member("email"), db::JSONClientsFromInbound(handle), db::In(handle, member("privateKey"))),
          list);
  for (const char* column : {"sub_id", "uuid", "password", "auth", "secret"})
    any.Add(" OR c." + db::In(handle, column), list);
  return any.Add(")");
}

}  // namespace store
