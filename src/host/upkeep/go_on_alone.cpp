#include "base/logging/logger.h"
#include "base/random.h"
#include "base/threads/errand.h"
#include "core/template/template.h"
#include "host/upkeep/import.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/rows.h"
#include "store/panel/lead.h"
#include "store/panel/setting_keys.h"

namespace host {
namespace {

// Clients who were only on nodes stay in the list, as their operator may want them on this server.
Result<void> forgetNodes(store::Write& write, const store::Settings& settings) {
  for (const std::int64_t node : TRY(store::GetNodeIds(write))) {
    for (const store::NodeInbound& inbound : TRY(store::GetInboundsOfNode(write, node))) {
      TRY(store::DeleteInbound(write, inbound.Id));
      TRY(core::RemoveInboundTagReferences(write, settings, inbound.Tag));
    }
    TRY(store::DeleteNode(write, node));
  }
  return {};
}

Result<void> part(store::Write& write, const store::Settings& settings) {
  if (store::Leads(write)) return Fail("this panel leads its nodes, so it has no other one to part from");
  TRY(forgetNodes(write, settings));
  TRY(core::RemoveTunnelKeys(write, settings));
  TRY(store::SetStanding(write, {.Secrets = {RandomText(32)}}));
  return settings.SetAll(write, {{store::PanelGuidKey, NewUuid()},
                                 {store::WarpKey, ""},
                                 {KeyOf(&AllSetting::TgBotEnable), "false"},
                                 {KeyOf(&AllSetting::DiscordBotEnable), "false"},
                                 {KeyOf(&AllSetting::SmtpEnable), "false"}});
}

}  // namespace

// What is kept in memory or under way may still name the nodes. So this counts as another database.
Result<void> Import::GoOnAlone() {
  const LockGuard turn(sources_.Core.Turn);
  TRY(Errand::Check());
  const auto change = [&] {
    return sources_.Writer.Run([&](store::Write& write) { return part(write, sources_.Settings); });
  };
  TRY(sources_.Database.Replace({.Replace = change, .Forget = hooks_.DatabaseReplaced}));
  logger::WarnIfFailed(restartCore(), "Going on alone: the core didn't start");
  return {};
}

}  // namespace host
