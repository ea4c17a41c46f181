// Makes the next write of the calling thread depend on what is stored by then: each one fails unless `check`
// succeeds in it, until one has committed. For whoever has decided on a change by what he has read before.
//
//   const store::Condition isAsSeen([&](db::Handle& handle) { return compare(seen, handle); });
//   return hosts.UpdateHostGroup(groupId, group);
//
// `check` may also store something, which is part of that write. Where conditions are nested, all must hold.
#pragma once

#include <functional>

#include "store/writer.h"

namespace store {

class Condition {
 public:
  using Check = std::function<Result<void>(Write&)>;

  // A null `check` always succeeds.
  explicit Condition(Check check) : check_(std::move(check)), outer_(std::exchange(ofThisThread(), this)) {}
  ~Condition() { ofThisThread() = outer_; }
  Condition(const Condition&) = delete;

 private:
  friend class Aside;
  friend class Writer;
  static Condition*& ofThisThread() {
    thread_local Condition* condition = nullptr;
    return condition;
  }

  static Result<void> checkAll(Write& write) {
    for (const Condition* each = ofThisThread(); each; each = each->outer_)
      if (each->check_) TRY(each->check_(write));
    return {};
  }

  static void noteCommit() {
    for (Condition* each = ofThisThread(); each; each = each->outer_) each->check_ = nullptr;
  }

  Check check_;  // null once a write has committed
  Condition* const outer_;
};

// As long as it lives, the writes of this thread depend on no earlier condition, and fulfil none. For what is
// written on the way to a change, such as counted traffic.
class Aside {
 public:
  Aside() : conditions_(std::exchange(Condition::ofThisThread(), nullptr)) {}
  ~Aside() { Condition::ofThisThread() = conditions_; }
  Aside(const Aside&) = delete;

 private:
  Condition* const conditions_;
};

}  // namespace store
