/*
 * Follows clients by id when their emails may have changed since the caller saw them. The Follow
 * functions put the present emails in place before the work; the checks they are paired with look
 * again through the handle of the write, as a rename may come in between.
 */
#include "api/frame/client_ids.h"

#include "base/text/text.h"
#include "store/clients/groups.h"
#include "store/directory/rows.h"
#include "wiring/storage.h"

namespace api {
namespace {

tl::unexpected<Error> refuse(const char* field, const std::string& email, bool isThere) {
  Error error = FailAt({field, "changed", email}, "{} is another client by now", email).value();
  // Only a client who still exists can be followed to his new email, so only then is a retry
  // worthwhile.
  if (isThere) error.Kinds.push_back(&RenamedMeanwhile);
  return tl::unexpected(std::move(error));
}

}  // namespace

Result<bool> FollowClient(const Services& panel, web::Request& request) {
  const auto email = request.Parameters.find("email");
  const std::string id = request.Query("id");
  if (email == request.Parameters.end() || id.empty()) return false;
  const auto number = ParseInteger(id);
  if (!number) return FailAt({"id", "format"}, "{} is no number", Quoted(id));
  // The lookup comes before the exchange, so the path keeps its email if the lookup fails.
  const std::string before =
      std::exchange(email->second, TRY(store::GetRecordByID(panel.Storage.Database, *number)).Email);
  return email->second != before;
}

store::Condition::Check CheckOfClient(const web::Request& request) {
  const auto id = ParseInteger(request.Query("id"));
  if (!id || !request.Parameters.contains("email")) return nullptr;
  // Holds the request by reference, so the request must outlive the check. The email is read when
  // the check runs, after FollowClient has replaced it.
  return [&request, id = *id](db::Handle& handle) -> Result<void> {
    const std::string& email = request.Parameters.at("email");
    if (TRY(store::GetRecordByID(handle, id)).Email == email) return {};
    return refuse("id", email, true);
  };
}

Result<store::Condition::Check> FollowClients(const Services& panel, std::vector<std::string>& emails,
                                              const std::vector<std::int64_t>& ids) {
  if (ids.empty()) return store::Condition::Check();
  if (ids.size() != emails.size()) return FailAt({"ids", "format"}, "there must be one id for each email");
  const auto present = TRY(store::ClientEmailsByID(panel.Storage.Database, ids));
  for (std::size_t i = 0; i < ids.size(); ++i)
    if (const auto client = present.find(ids[i]); client != present.end()) emails[i] = client->second;
  return [&](db::Handle& handle) -> Result<void> {
    const auto names = TRY(store::ClientEmailsByID(handle, ids));
    const auto owners = TRY(store::ClientRecordsByEmail(handle, emails));
    for (std::size_t i = 0; i < ids.size(); ++i) {
      const auto name = names.find(ids[i]);
      // With id 17 and email "ann": if client 17 exists, he must be called ann now. If he is gone,
      // nobody else may have that email.
      const bool isMeant = name == names.end() ? !owners.contains(emails[i]) : name->second == emails[i];
      if (!isMeant) return refuse("ids", emails[i], name != names.end());
    }
    return {};
  };
}

store::Condition::Check CheckOfGroup(const web::Request& request) {
  std::string group = request.Query("knownGroup");
  if (group.empty()) return nullptr;
  // Owns a copy of the name, so this check may outlive the request.
  return [group = std::move(group)](db::Handle& handle) -> Result<void> {
    const Result<void> found = store::CheckGroup(handle, group);
    if (!found) return FailAt({"group", "unknown"}, found.error());
    return {};
  };
}

}  // namespace api
