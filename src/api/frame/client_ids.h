// Requests name clients by their emails. By the time one arrives, somebody may have renamed a client, and
// given his email to another. So it may also tell the ids that the caller has seen:
//
//   /clients/del/ann?id=17                              client 17, whatever he is called by now
//   /clients/bulkDel  {"emails": ["ann"], "ids": [17]}  the same
//
// A group is made when the first client is put into it, also again after somebody has renamed it:
//
//   /clients/add?knownGroup=vip                         refused if there is no group vip by now
#pragma once

#include "api/frame/route.h"
#include "store/condition.h"

namespace api {

// Puts the client's present email into the path if the query names an id. Returns whether that is another
// than before. Fails with db::NotFound if he is gone.
Result<bool> FollowClient(const Services& panel, web::Request& request);

// Refuses a write with RenamedMeanwhile if the email in the path isn't that of the client with the id.
store::Condition::Check CheckOfClient(const web::Request& request);

// Somebody has renamed a client since his email was looked up: the request may succeed if it is tried again.
inline constexpr ErrorKind RenamedMeanwhile;

inline constexpr const char* IdsMeaning =
    "optional: the number of each client, in the same order: then he is meant, whatever he is called by now. "
    "The request is refused if he is gone and his email is another client's";

struct EmailsForm {
  std::vector<std::string> Emails;
  std::vector<std::int64_t> ClientIds;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&EmailsForm::Emails>("emails"),
                                       Key<&EmailsForm::ClientIds>("ids").Means(IdsMeaning)};
    return fields;
  }
};

// Puts the present emails of the clients with these ids into `emails`; those who are gone keep theirs.
// Returns a check that refuses a write if one of the emails is somebody else's by then. The refusal blames
// the value "ids", with the rule "changed", and is RenamedMeanwhile if the client is still there. The lists
// must outlive the check. Without ids nothing is done.
Result<store::Condition::Check> FollowClients(const Services& panel, std::vector<std::string>& emails,
                                              const std::vector<std::int64_t>& ids);

// The query of routes that put clients into a group.
struct GroupQuery {
  std::string KnownGroup;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&GroupQuery::KnownGroup>("knownGroup")
            .Means("a group that the caller has seen: the request is refused if it is gone or renamed by "
                   "now, where it would be made again otherwise")};
    return fields;
  }
};

// Refuses a write if the group that the query names is gone by then. The refusal blames the value "group",
// with the rule "unknown".
store::Condition::Check CheckOfGroup(const web::Request& request);

}  // namespace api
