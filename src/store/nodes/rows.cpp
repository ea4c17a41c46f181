#include "store/nodes/rows.h"

#include "db/record.h"

namespace store {

Result<Node> GetNode(db::Handle& handle, std::int64_t id) {
  return db::First<Node>(handle, "WHERE id = ?", id);
}

}  // namespace store
