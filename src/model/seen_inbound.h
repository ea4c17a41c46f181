// An inbound as its node had it when this panel last looked, with its id and tag on the node. What differs
// from it has changed since: on the node, here, or on both.
#pragma once

#include "base/json/fields.h"

struct SeenInbound {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::int64_t InboundId = 0;  // here; it may have been deleted since
  std::int64_t IdThere = 0;  // 0: not known
  std::string Tag;  // on the node
  std::string TagHere;  // at that time; "" if the node hasn't reported the inbound yet
  std::string Settings;
  std::string Form;  // the inbound as JSON, without its settings and counters

  static constexpr const char* Table = "node_seen_inbounds";
  static std::span<const Field> Fields();
};
