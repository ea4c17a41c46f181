#include "changes/inbounds/replace_in_core.h"

#include <unordered_map>

#include "base/logging/logger.h"
#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "core/live/diff.h"
#include "runtime/forms.h"

namespace changes {
namespace {

// Returns whether all changes were applied.
bool applyUserOps(runtime::Runtime& core, const Inbound& inbound, const core::HotDiff& diff) {
  std::unordered_map<std::string_view, const core::UserOp*> added;
  for (const core::UserOp& user : diff.AddedUsers) added.emplace(user.Email, &user);
  std::vector<core::AccountChange> changes;
  for (const core::UserOp& user : diff.RemovedUsers) {
    changes.push_back({.Gone = user.Email});
    if (const auto again = added.extract(user.Email)) changes.back().Next = again.mapped()->User;
  }
  for (const core::UserOp& user : diff.AddedUsers)
    if (added.contains(user.Email)) changes.push_back({.Next = user.User});
  const std::vector<Result<void>> done = core.ChangeAccounts(Context(), inbound, changes);
  const auto failed = std::ranges::find_if(
      done, [](const Result<void>& result) { return !result && !core::IsMissingUserErr(result.error()); });
  if (failed == done.end()) return true;
  logger::Debug("Unable to change clients in place on {}: {}", core.Name(), failed->error().Text);
  return false;
}

// Returns nullopt if more than the clients of the running inbound differs.
std::optional<core::HotDiff> userChanges(db::Handle& handle, const Inbound& old, const Inbound& form) {
  if (!old.Enable) return std::nullopt;
  // The core still has the clients whose traffic rows were disabled together with this update.
  auto running = runtime::BuildInboundForLocalRuntime(handle, old, runtime::Admitted::Enabled);
  if (!running) return std::nullopt;
  running->Tag = form.Tag;
  return core::InboundUserOps(core::GenXrayInboundConfig(*running), core::GenXrayInboundConfig(form));
}

// Most edits, such as of a remark or a tag, don't concern the core. New settings always may: they can hold
// new limits, which a client has already reached.
bool isSameForTheCore(const Inbound& old, Inbound inbound) {
  inbound.Tag = old.Tag;
  const auto formOf = [](const Inbound& stored) { return ToJson(core::GenXrayInboundConfig(stored)).Text; };
  return inbound.Enable == old.Enable && inbound.Settings == old.Settings && formOf(inbound) == formOf(old);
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
