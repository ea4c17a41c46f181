#include "changes/inbounds/replace_in_core.h"

#include <unordered_map>

#include "base/logger.h"
#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "core/live/diff.h"
#include "runtime/forms.h"

namespace changes {
namespace {

Result<void> swapUser(runtime::Runtime& core, const Inbound& inbound, const core::UserOp& user) {
  auto added = core.AddAccount(Context(), inbound, user.User);
  if (added || !core::IsUserExistsErr(added.error())) return added;
  TRY(core.RemoveAccount(Context(), inbound, user.Email));
  return core.AddAccount(Context(), inbound, user.User);
}

// Returns whether all changes were applied.
bool applyUserOps(runtime::Runtime& core, const Inbound& inbound, const core::HotDiff& changes) {
  const auto done = [&](const char* action, const std::string& email, const Result<void>& result) {
    if (!result)
      logger::Debug("Unable to {} client {} in place on {}: {}", action, email, core.Name(),
                    result.error().Text);
    return result.has_value();
  };
  // Whoever stays is away for a moment only.
  std::unordered_map<std::string_view, const core::UserOp*> added;
  for (const core::UserOp& user : changes.AddedUsers) added.emplace(user.Email, &user);
  const auto add = [&](const core::UserOp& user) {
    return done("add", user.Email, swapUser(core, inbound, user));
  };
  for (const core::UserOp& user : changes.RemovedUsers) {
    const auto removed = core.RemoveAccount(Context(), inbound, user.Email);
    if (!removed && !core::IsMissingUserErr(removed.error())) return done("remove", user.Email, removed);
    if (const auto again = added.extract(user.Email); again && !add(*again.mapped())) return false;
  }
  return std::ranges::all_of(
      changes.AddedUsers, [&](const core::UserOp& user) { return !added.contains(user.Email) || add(user); });
}

// Returns nullopt if more than the clients of the running inbound differs.
std::optional<core::HotDiff> userChanges(db::Handle& handle, const Inbound& old, const Inbound& form) {
  if (!old.Enable) return std::nullopt;
  // The core still has the clients whose traffic rows were disabled together with this update.
  const auto running = runtime::BuildInboundForLocalRuntime(handle, old, runtime::Admitted::Enabled);
  if (!running) return std::nullopt;
  return core::InboundUserOps(core::GenXrayInboundConfig(*running), core::GenXrayInboundConfig(form));
}

// Most edits, such as of a remark or a limit, don't concern the core; this saves building the accounts of all
// clients.
bool isSameForTheCore(const Inbound& a, const Inbound& b) {
  const auto parts = [](const Inbound& inbound) {
    return std::tie(inbound.Enable, inbound.Tag, inbound.Listen, inbound.Port, inbound.Protocol,
                    inbound.DisableFlow, inbound.Settings, inbound.StreamSettings, inbound.Sniffing);
  };
  return parts(a) == parts(b);
}

void removeInbound(runtime::Runtime& core, const Inbound& old) {
  if (core.DelInbound(Context(), old))  // it may not be there
    logger::Debug("Old inbound deleted on {}: {}", core.Name(), old.Tag);
}

}  // namespace

Result<void> ReplaceInCore(db::Handle& handle, runtime::Runtime& core, const Inbound& old,
                           const Inbound& inbound) {
  if (isSameForTheCore(old, inbound)) return {};
  if (!inbound.Enable) {
    removeInbound(core, old);
    return {};
  }
  const Inbound form = TRY(runtime::BuildInboundForLocalRuntime(handle, inbound));
  if (const auto changes = userChanges(handle, old, form); changes && applyUserOps(core, form, *changes)) {
    logger::Debug("Inbound clients updated in place on {}: {}", core.Name(), inbound.Tag);
    return {};
  }
  TRY(core.UpdateInbound(Context(), old, form));
  logger::Debug("Updated inbound added on {}: {}", core.Name(), inbound.Tag);
  return {};
}

}  // namespace changes
