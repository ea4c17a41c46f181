/*
 * Marks clients whose latest form a node may lack, by appending a marker to the forms already
 * noted in node_client_traffics.pushed, and looks that marker up again. Both functions find the
 * rows by email through areThese, whose placeholder comes last in the statement, so the emails
 * must be bound last.
 */
#include "store/nodes/untold.h"

#include "db/expressions.h"

namespace store {
namespace {

// Stands among the forms in NodeClientTraffic::Pushed, which begin with positive dates.
constexpr const char* mark = ",-1";

// Binds the list of their emails.
std::string areThese(const db::Handle& handle) {
  return fmt::format("client_id IN (SELECT id FROM client_traffics WHERE {})", db::In(handle, "email"));
}

}  // namespace

Result<void> NoteUntold(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  // The marker is appended only where it is missing, so repeated calls don't make the text grow.
  return db::Send(write,
                  fmt::format("UPDATE node_client_traffics SET pushed = pushed || '{0}' "
                              "WHERE pushed NOT LIKE '%{0}%' AND {1}",
                              mark, areThese(write)),
                  db::List(emails));
}

Result<bool> AreUntold(db::Handle& handle, std::int64_t nodeId, const std::vector<std::string>& emails) {
  const auto found = TRY(handle.Query<std::int64_t>(
      fmt::format(
          "SELECT id FROM node_client_traffics WHERE node_id = ? AND pushed LIKE '%{}%' AND {} LIMIT 1", mark,
          areThese(handle)),
      nodeId, db::List(emails)));
  return !found.empty();
}

}  // namespace store
