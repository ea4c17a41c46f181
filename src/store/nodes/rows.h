// The rows of nodes: the other panels that this one manages.
#pragma once

#include "db/handle.h"
#include "model/node.h"

namespace store {

// Fails with db::NotFound if there is no such node. Its API token is returned as stored, possibly encrypted.
Result<Node> GetNode(db::Handle& handle, std::int64_t id);

}  // namespace store
