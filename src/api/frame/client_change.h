// What changes of clients are answered with. An answer that names a client tells his id, too: by the time
// that it is read, somebody may have renamed him, and given his email to another.
#pragma once

#include "api/frame/route.h"
#include "changes/clients/selection.h"
#include "changes/clients/still_off.h"
#include "store/condition.h"

namespace api {

struct SkippedById : changes::SkippedClient {
  std::int64_t ClientId = 0;  // 0: nobody had the email

  static std::span<const Field> Fields();
};

struct StillOffById : changes::StillOffClient {
  std::int64_t ClientId = 0;

  static std::span<const Field> Fields();
};

// Notes who has the emails when the next write of this thread begins. Make it before the change.
class NamedClients {
 public:
  explicit NamedClients(const std::vector<std::string>& emails);

  std::vector<SkippedById> Tell(const std::vector<changes::SkippedClient>& skipped) const;
  std::vector<StillOffById> Tell(const std::vector<changes::StillOffClient>& off) const;

 private:
  template <class ById, class Client>
  std::vector<ById> withIds(const std::vector<Client>& clients) const;

  std::unordered_map<std::string, std::int64_t> ids_;
  const store::Condition noting_;
};

struct ClientChange {
  bool NodePending = false;  // the change has not reached a node yet
  std::vector<StillOffById> StillOff;  // he, if he isn't served all the same

  static std::span<const Field> Fields();
};

// The answer to a change of one client. Returns null if there is nothing to tell.
Answer AnswerFor(const Services& panel, const std::string& email, bool isNodePending = false);

}  // namespace api
