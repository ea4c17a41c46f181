/*
 * Reports a lock taken out of order with both names, then ends the process.
 */
#include "base/threads/ranked_mutex.h"

#include <bit>
#include <cstdlib>

#include "base/logging/logger.h"

namespace {

// There is no default case, so a compiler that checks switches can point out a new rank without a
// name here.
std::string_view nameOf(LockRank rank) {
  switch (rank) {
    case LockRank::BotReload: return "BotReload";
    case LockRank::BotDraft: return "BotDraft";
    case LockRank::BotScreen: return "BotScreen";
    case LockRank::Upkeep: return "Upkeep";
    case LockRank::StatusSample: return "StatusSample";
    case LockRank::NodeSync: return "NodeSync";
    case LockRank::Client: return "Client";
    case LockRank::Inbound: return "Inbound";
    case LockRank::CorePlanning: return "CorePlanning";
    case LockRank::CoreRestart: return "CoreRestart";
    case LockRank::Fail2banProbe: return "Fail2banProbe";
    case LockRank::GeodataScan: return "GeodataScan";
    case LockRank::ServerTraffic: return "ServerTraffic";
    case LockRank::ProtocolServers: return "ProtocolServers";
    case LockRank::Write: return "Write";
    case LockRank::UnchargedTraffic: return "UnchargedTraffic";
    case LockRank::CoreLiveChange: return "CoreLiveChange";
    case LockRank::CoreCounterRead: return "CoreCounterRead";
  }
  return "";
}

}  // namespace

// Add calls this only if some bit is set, so the width is at least 1. The highest bit is the
// latest rank held: with Client (6) and Write (14) the width is 15, which gives Write.
void HeldRanks::abortOn(LockRank wanted) const {
  const auto last = static_cast<LockRank>(std::bit_width(bits_) - 1);
  logger::Critical("lock order: taking {} while holding {}", nameOf(wanted), nameOf(last));
  std::abort();
}
