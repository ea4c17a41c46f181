// What the change of one client is answered with.
#pragma once

#include "api/frame/route.h"
#include "changes/clients/still_off.h"

namespace api {

struct ClientChange {
  bool NodePending = false;  // the change has not reached a node yet
  std::vector<changes::StillOffClient> StillOff;  // he, if he isn't served all the same

  static std::span<const Field> Fields();
};

// Returns null if there is nothing to tell.
Answer AnswerFor(const Services& panel, const std::string& email, bool isNodePending = false);

}  // namespace api
