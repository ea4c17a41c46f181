/*
 * Answers each question with a single query; requiring a null node_id leaves out the inbounds of
 * nodes, and one matching row is enough for a yes.
 */
#include "store/inbounds/inbound_facts.h"

namespace store {

Result<bool> ServesProtocol(db::Handle& handle, const std::string& protocol) {
  return !TRY(handle.Query<std::int64_t>(
                  "SELECT id FROM inbounds WHERE protocol = ? AND enable AND node_id IS NULL LIMIT 1",
                  protocol))
              .empty();
}

Result<std::vector<std::string>> GetAllStreamSettings(db::Handle& handle) {
  return handle.Query<std::string>("SELECT stream_settings FROM inbounds ORDER BY id");
}

}  // namespace store
