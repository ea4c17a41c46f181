#include "core/live/apply.h"

#include "base/logger.h"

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

// Returns whether a step succeeded, and logs it if not.
template <class... Args>
bool succeeds(const Result<void>& done, fmt::format_string<Args...> step, Args&&... args) {
  if (done) return true;
  logger::Info("hot apply: {} failed: {}", fmt::format(step, std::forward<Args>(args)...), done.error().Text);
  return false;
}

bool remove(CoreApi& api, const HotDiff& diff) {
  for (const UserOp& user : diff.RemovedUsers)
    if (!succeeds(unlessMissing(api.RemoveUser(user.Tag, user.Email)), "remove user [{}] from [{}]",
                  user.Email, user.Tag))
      return false;
  for (const std::string& tag : diff.RemovedInboundTags)
    if (!succeeds(unlessMissing(api.DelInbound(tag)), "remove inbound [{}]", tag)) return false;
  for (const std::string& tag : diff.RemovedOutboundTags)
    if (!succeeds(unlessMissing(api.DelOutbound(tag)), "remove outbound [{}]", tag)) return false;
  return true;
}

bool add(CoreApi& api, const HotDiff& diff, const BuiltPieces& built) {
  for (std::size_t i = 0; i < built.Outbounds.size(); ++i)
    if (!succeeds(AddOutboundReconciling(api, built.Outbounds[i], diff.AddedOutbounds[i].Tag),
                  "add outbound"))
      return false;
  for (std::size_t i = 0; i < built.Inbounds.size(); ++i)
    if (!succeeds(AddInboundReconciling(api, built.Inbounds[i], diff.AddedInbounds[i].Tag), "add inbound"))
      return false;
  for (const UserOp& user : diff.AddedUsers)
    if (!succeeds(AddUserReconciling(api, user), "add user [{}] to [{}]", user.Email, user.Tag)) return false;
  return !built.Routing || succeeds(api.ApplyRoutingConfig(*built.Routing), "apply routing config");
}

}  // namespace

std::optional<BuiltPieces> BuildHotDiff(Loader& loader, const HotDiff& diff) {
  Pieces pieces{.Routing = diff.RoutingConfig};
  for (const Handler& inbound : diff.AddedInbounds) pieces.Inbounds.push_back(inbound.Json);
  for (const Handler& outbound : diff.AddedOutbounds) pieces.Outbounds.push_back(outbound.Json);
  if (pieces.Inbounds.empty() && pieces.Outbounds.empty() && !pieces.Routing) return BuiltPieces();
  Result<BuiltPieces> built = loader.Build(pieces);
  if (built) return *std::move(built);
  logger::Info("hot apply: build the changes failed: {}", built.error().Text);
  return std::nullopt;
}

bool ApplyHotDiff(CoreApi& api, const HotDiff& diff, const BuiltPieces& built) {
  return remove(api, diff) && add(api, diff, built);
}

Result<void> AddUserReconciling(CoreApi& api, const UserOp& user) {
  return addReconciling(
      IsUserExistsErr, [&] { return api.AddUser(user.Protocol, user.Tag, user.User); },
      [&] { return api.RemoveUser(user.Tag, user.Email); });
}

Result<void> AddInboundReconciling(CoreApi& api, const Built& inbound, const std::string& tag) {
  return addReconciling(
      IsExistingTagErr, [&] { return api.AddInbound(inbound); }, [&] { return api.DelInbound(tag); });
}

Result<void> AddOutboundReconciling(CoreApi& api, const Built& outbound, const std::string& tag) {
  return addReconciling(
      IsExistingTagErr, [&] { return api.AddOutbound(outbound); }, [&] { return api.DelOutbound(tag); });
}

}  // namespace core
