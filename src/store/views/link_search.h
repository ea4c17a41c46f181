// Finds whose link it is that somebody has pasted.
#pragma once

#include "store/views/text_search.h"

namespace store {

bool IsLink(std::string_view text);

// A condition on the row `c` of clients: the link holds the id of his subscription, or an id or a key of his.
// It may lead to a subscription, on whatever path, or to a server, or make an app add either of them.
Sql IsLinkOf(const db::Handle& handle, const std::string& link);

}  // namespace store
