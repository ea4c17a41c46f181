// Which of a node's inbounds this panel takes over: all, or those that the operator has selected. The others
// stay the node's own. What has been taken over is managed until it is deleted here, even if it isn't
// selected any more.
#pragma once

#include <optional>
#include <unordered_set>

#include "model/node.h"

namespace nodes {

class Selection {
 public:
  explicit Selection(const Node& node);

  bool IsEverything() const { return !tags_; }

  // Accepts a tag with or without the node's prefix.
  bool Manages(const std::string& tag) const { return !tags_ || tags_->contains(tag); }

 private:
  std::optional<std::unordered_set<std::string>> tags_;  // nullopt: all; else each tag in both forms
};

// Whether both records of a node lead to the same panel, as far as the operator has said.
bool HaveSameAddress(const Node& a, const Node& b);

// Whether both are also reached, or left alone, in the same way.
bool AreReachedAlike(const Node& a, const Node& b);

}  // namespace nodes
