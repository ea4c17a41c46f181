/*
 * Removes clients from the local core, ends their connections, and adds them back in up to four
 * attempts. One list of absent clients links the steps: remove() fills it with those it really
 * took out, endConnections() reads it, and each addBack() shrinks it to those that failed. Whoever
 * is left at the end is logged and handed to the core's catch-up. The inbound's lock is held
 * throughout, pauses included, so a call can block for a second or more.
 */
#include "changes/traffic/disconnect.h"

#include <thread>

#include "base/logger.h"
#include "core/api/client.h"
#include "core/assembly/inbound_config.h"
#include "model/protocols/readable.h"
#include "runtime/forms.h"
#include "store/inbounds/rows.h"
#include "store/traffic/ip_limits.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

// Each pause comes before an attempt, so these fall about 100, 200, 500 and 1000 ms after the
// removal, plus the time the attempts take.
constexpr std::chrono::milliseconds pausesBeforeAdding[] = {100ms, 100ms, 300ms, 500ms};

bool canDisconnect(std::string_view protocol) {
  constexpr std::string_view supported[] = {"vless", "vmess", "trojan", "shadowsocks", "hysteria", "masque"};
  return std::ranges::count(supported, protocol) > 0;
}

}  // namespace

void Disconnector::DisconnectClientsTemporarily(std::int64_t inboundId, const Banned& clients) {
  const auto turn = sources_.Locks.LockInbound(inboundId);
  if (const auto done = disconnect(inboundId, clients); !done)
    logger::Warning("[LIMIT_IP] Failed to disconnect clients of inbound {}: {}", inboundId,
                    done.error().Text);
}

Result<void> Disconnector::disconnect(std::int64_t inboundId, const Banned& clients) {
  const Inbound inbound = TRY(store::GetInbound(sources_.Database, inboundId));
  // Clients of a disabled inbound must not be put into the core by the adding step, so it is left
  // alone like a node's.
  if (inbound.NodeID || !inbound.Enable) return {};
  if (!canDisconnect(inbound.Protocol)) {
    logger::Warning("[LIMIT_IP] Temporary disconnect is not supported for protocol {} on inbound {}",
                    inbound.Protocol, inbound.Tag);
    return {};
  }
  const auto core = TRY(sources_.Router.RuntimeFor(std::nullopt));
  std::vector<Absent> absent = TRY(remove(*core, inbound, clients));
  // Must follow the removal: an app whose connection ended while its account was still there could
  // log in again at once.
  endConnections(inbound, absent);
  for (const auto pause : pausesBeforeAdding) {
    if (absent.empty()) return {};
    std::this_thread::sleep_for(pause);
    addBack(*core, inbound, absent);
  }
  for (const Absent& client : absent)
    logger::Warning("[LIMIT_IP] Failed to re-add user {}: {}", client.Email, client.Failure);
  if (!absent.empty()) hooks_.CoreMayLack("clients of inbound " + inbound.Tag, Haste::AtOnce);
  return {};
}

// Returns only the clients that the core has really dropped. The others keep their connections
// too, as the later steps see nothing but this list.
Result<std::vector<Disconnector::Absent>> Disconnector::remove(runtime::Runtime& core, const Inbound& inbound,
                                                               const Banned& clients) {
  Inbound running = TRY(runtime::BuildInboundForLocalRuntime(sources_.Database, inbound));
  // Reads the clients from the settings built for the runtime, not from the stored ones, so an
  // entry missing there is skipped below.
  const SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(running.Settings.Text)));
  const runtime::Accounts accounts(inbound, settings);
  const auto namesakes = EmailsOfNamesakes(inbound.Protocol, settings);  // removing one locks out the others
  std::vector<Absent> absent;
  for (const auto& [email, addresses] : clients) {
    const json::object* entry = settings.FindClient(email);
    if (!entry || namesakes.contains(email)) continue;
    const auto client = FromJson<Client>(*entry);
    // The account is prepared before the removal, because a client without one couldn't be added
    // back.
    auto account = client ? accounts.Of(*client) : std::nullopt;
    if (!account) continue;
    if (client->ReverseTag)
      logger::Warning(
          "[LIMIT_IP] Not disconnecting {}: its reverse proxy config does not survive a temporary removal",
          email);
    else if (const auto removed = core.RemoveAccount(Context(), inbound, email); !removed)
      logger::Warning("[LIMIT_IP] Failed to remove user {}: {}", email, removed.error().Text);
    else absent.push_back({email, addresses, *std::move(account)});
  }
  return absent;
}

// Only what comes from the addresses beyond the limit, so that nobody notices on the others.
void Disconnector::endConnections(const Inbound& inbound, const std::vector<Absent>& absent) const {
  if (absent.empty()) return;
  const core::Door door = core::DoorOf(core::GenXrayInboundConfig(inbound));
  std::vector<core::Leaver> leavers;
  for (const Absent& client : absent) leavers.push_back({client.Email, door, client.Addresses});
  for (const core::Unended& left : sources_.EndConnections(std::move(leavers)))
    logger::Debug("[LIMIT_IP] Connections of {} may go on: {}", left.Leaver.Name, left.Reason);
}

// Leaves in `absent` those that failed. The charge takes no inbound's lock, so only a write keeps it from
// disabling a client between the check and the call.
void Disconnector::addBack(runtime::Runtime& core, const Inbound& inbound, std::vector<Absent>& absent) {
  std::vector<std::string> emails;
  for (const Absent& client : absent) emails.push_back(client.Email);
  const auto add = [&](const std::vector<std::string>& disabled) {
    // Empties `absent` first, so that a client counts as settled unless it is pushed back. If two
    // of three succeed, the next attempt handles one.
    for (Absent& client : std::exchange(absent, {})) {
      // A disabled client is settled without being added, and so causes neither a retry nor a
      // warning.
      if (std::ranges::count(disabled, client.Email)) continue;
      const auto added = core.AddAccount(Context(), inbound, client.Account);
      // A user that the core already has is as good as added.
      if (added || core::IsUserExistsErr(added.error())) continue;
      client.Failure = added.error().Text;
      absent.push_back(std::move(client));
    }
  };
  const auto checked = sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    write.MustLast = false;
    const auto disabled = TRY(store::DisabledOnInbound(write, inbound.Id, emails));
    // Holds its own copy of `disabled`, as the local one ends with the enclosing lambda.
    write.OnCommit([&add, disabled] { add(disabled); });
    return {};
  });
  // Without the check nobody is added; all stay in `absent` for the next attempt.
  if (!checked)
    for (Absent& client : absent) client.Failure = checked.error().Text;
}

}  // namespace changes
