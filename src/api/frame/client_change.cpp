/*
 * Builds the answer to a client's change, with only what the caller still has to know.
 */
#include "api/frame/client_change.h"

#include "wiring/storage.h"

namespace api {

std::span<const Field> ClientChange::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientChange::NodePending>("nodePending").OmitEmpty(),
      Nested<&ClientChange::StillOff>("stillOff").Means(changes::StillOffClient::Meaning).OmitEmpty()};
  return fields;
}

Answer AnswerFor(const Services& panel, const std::string& email, bool isNodePending) {
  ClientChange change{isNodePending, changes::FindStillOff(panel.Storage.Database, {email}, panel.Now())};
  // A client who is served and whose change is not pending leaves both members empty, so there is
  // nothing to tell.
  if (!change.NodePending && change.StillOff.empty()) return Nothing();
  return change;
}

}  // namespace api
