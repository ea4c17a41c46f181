#include "core/live/apply.h"

#include <set>

#include "base/threads/parallel.h"

namespace core {
namespace {

// Treats the removal of something that doesn't exist as a success.
Result<void> unlessMissing(Result<void> removed) {
  if (!removed && !IsMissingHandlerErr(removed.error())) return removed;
  return {};
}

template <class Add, class Remove>
Result<void> addReconciling(bool (*isInTheWay)(const Error&), const Add& add, const Remove& remove) {
  Result<void> added = add();
  if (added || !isInTheWay(added.error())) return added;
  TRY(unlessMissing(remove()));
  return add();
}

Result<void> addUser(CoreApi& api, const UserOp& user) {
  return addReconciling(
      IsUserExistsErr, [&] { return api.AddUser(user.Protocol, user.Tag, user.User); },
      [&] { return api.RemoveUser(user.Tag, user.Email); });
}

Result<void> addOutbound(CoreApi& api, const Built& outbound, const std::string& tag) {
  return addReconciling(
      IsExistingTagErr, [&] { return api.AddOutbound(outbound); }, [&] { return api.DelOutbound(tag); });
}

// Returns whether a step succeeded, and logs it if not.
template <class... Args>
bool succeeds(const Result<void>& done, fmt::format_string<Args...> step, Args&&... args) {
  if (done) return true;
  logger::Info("hot apply: {} failed: {}", fmt::format(step, std::forward<Args>(args)...), done.error().Text);
  return false;
}

bool changeUsers(const std::vector<UserOp>& users, const char* action,
                 const std::function<Result<void>(const UserOp&)>& change) {
  const std::vector<Result<void>> done =
      Parallel(users.size(), CallsAtOnce, [&](std::size_t i) { return change(users[i]); });
  for (std::size_t i = 0; i < users.size(); ++i)
    if (!succeeds(done[i], "{} user [{}] on [{}]", action, users[i].Email, users[i].Tag)) return false;
  return true;
}

bool removeInbounds(const HotDiff& diff, const HotDiffHooks& hooks) {
  return std::ranges::all_of(diff.RemovedInboundTags, [&](const std::string& tag) {
    return succeeds(hooks.RemoveInbound(tag), "remove inbound [{}]", tag);
  });
}

// Traffic for an outbound that is missing takes another way, or none. So those that are new come before the
// rules that need them, those that go stay until no rule does, and a changed one is back at once.
bool route(CoreApi& api, Router& router, const HotDiff& diff, const BuiltPieces& built,
           const std::function<void()>& routed) {
  std::set<std::string> unwanted(diff.RemovedOutboundTags.begin(), diff.RemovedOutboundTags.end());
  const auto remove = [&](const std::string& tag) {
    return !unwanted.erase(tag) || succeeds(unlessMissing(api.DelOutbound(tag)), "remove outbound [{}]", tag);
  };
  for (std::size_t i = 0; i < built.Outbounds.size(); ++i) {
    const std::string& tag = diff.AddedOutbounds[i].Tag;
    if (tag == diff.NewDefaultTag && !remove(diff.OldDefaultTag)) return false;
    if (!remove(tag) || !succeeds(addOutbound(api, built.Outbounds[i], tag), "add outbound [{}]", tag))
      return false;
  }
  if (!built.Routing) routed();
  else if (!succeeds(router.Follow(api, *built.Routing, routed), "apply routing config")) return false;
  return std::ranges::all_of(diff.RemovedOutboundTags, remove);
}

bool add(CoreApi& api, const HotDiff& diff, const BuiltPieces& built, const HotDiffHooks& hooks) {
  for (std::size_t i = 0; i < built.Inbounds.size(); ++i)
    if (!succeeds(hooks.AddInbound(diff.AddedInbounds[i].Tag, built.Inbounds[i]), "add inbound"))
      return false;
  // A live change may have replaced his inbound since the plan was made. It brings the clients itself, and
  // another comparison is owed after it.
  return changeUsers(diff.AddedUsers, "add",
                     [&](const UserOp& user) { return unlessMissing(addUser(api, user)); });
}

}  // namespace

std::optional<BuiltPieces> BuildHotDiff(Loader& loader, Router& router, const HotDiff& diff) {
  Pieces pieces;
  if (diff.RoutingConfig) pieces.Routing = router.Plan(*diff.RoutingConfig);
  for (const Handler& inbound : diff.AddedInbounds) pieces.Inbounds.push_back(inbound.Json);
  for (const Handler& outbound : diff.AddedOutbounds) pieces.Outbounds.push_back(outbound.Json);
  if (pieces.Inbounds.empty() && pieces.Outbounds.empty() && !pieces.Routing) return BuiltPieces();
  Result<BuiltPieces> built = loader.Build(pieces);
  if (built) return *std::move(built);
  logger::Info("hot apply: build the changes failed: {}", built.error().Text);
  return std::nullopt;
}

bool ApplyHotDiff(CoreApi& api, Router& router, const HotDiff& diff, const BuiltPieces& built,
                  const HotDiffHooks& hooks) {
  // The core takes seconds for thousands of domains. Only then do clients leave, so that those who come back
  // under another name, which the new rules know, miss as little as possible.
  bool areGone = false;
  const auto ready = [&] {
    areGone = changeUsers(diff.RemovedUsers, "remove", [&](const UserOp& user) {
      return unlessMissing(api.RemoveUser(user.Tag, user.Email));
    });
    hooks.Routed();
  };
  return removeInbounds(diff, hooks) && route(api, router, diff, built, ready) && areGone &&
         add(api, diff, built, hooks);
}

Result<void> RemoveInboundIfThere(CoreApi& api, const std::string& tag) {
  return unlessMissing(api.DelInbound(tag));
}

Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag) {
  return addReconciling(
      IsExistingTagErr, [&] { return api.AddInbound(inbound); }, [&] { return api.DelInbound(tag); });
}

}  // namespace core
