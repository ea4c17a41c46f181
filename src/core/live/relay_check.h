// Checks over SOCKS5 whether the running core has a relay with exactly its accounts.
#pragma once

#include "base/threads/context.h"
#include "core/config/document.h"

namespace core {

struct RelayAccount {
  std::string User;
  std::string Pass;

  static std::span<const Field> Fields();
};

// Returns the name of the server that uses the relay, such as "TUIC", for messages.
std::string_view ProtocolBehind(const InboundConfig& relay);

// Returns the accounts of a relay. Fails unless it is a SOCKS inbound on loopback that requires a login, with
// names and passwords that SOCKS5 can carry.
Result<std::vector<RelayAccount>> AccountsOf(const InboundConfig& relay);

// Fails if the core's relay doesn't answer, lacks an account of `relay`, or lets in anybody else. `previous`
// is what it has replaced, or null; accounts that only that one had must be refused.
Result<void> CheckRelay(const Context& context, const InboundConfig& relay, const InboundConfig* previous);

}  // namespace core
