/*
 * Collects tags from two places: the inbounds themselves, and the JSON in the `reverse` column of
 * clients attached to VLESS inbounds.
 */
#include "store/inbound_tags.h"

#include <set>

#include "base/json.h"
#include "base/text.h"

namespace store {

Result<std::vector<std::string>> GetInboundTags(db::Handle& handle) {
  return handle.Query<std::string>("SELECT tag FROM inbounds ORDER BY id");
}

Result<std::vector<std::string>> GetClientReverseTags(db::Handle& handle) {
  // Texts that differ may still contain the same tag, which DISTINCT doesn't notice but the set
  // does.
  std::set<std::string> tags;
  for (const std::string& text :
       TRY(handle.Query<std::string>("SELECT DISTINCT clients.reverse FROM clients "
                                     "JOIN client_inbounds link ON link.client_id = clients.id "
                                     "JOIN inbounds ON inbounds.id = link.inbound_id "
                                     "WHERE inbounds.protocol = 'vless' AND clients.reverse <> ''"))) {
    // Text that isn't JSON counts as null and adds no tag, instead of failing the whole list.
    const json::value reverse = ParseJson(text).value_or(json::value());
    if (std::string tag = Trim(FindText(reverse, "tag")); !tag.empty()) tags.insert(std::move(tag));
  }
  return std::vector(tags.begin(), tags.end());
}

}  // namespace store
