// Judges a configuration in the three steps of the real core: loading, creating and starting. The rules cover
// the mistakes that operators make and that the panel could make, on a server and in a client's
// configuration. tests/core/program/verdicts.json records what the real core says to each of them.
#pragma once

#include "base/json/json.h"

namespace standin {

// Marks mistakes at which the core panics instead of refusing the configuration.
inline constexpr ErrorKind Panic;

// Validates each inbound, outbound and rule in isolation, as `convert pb` does.
Result<void> CheckPieces(const json::object& document);

// Validates what `run -test` finds beyond that: keys, and how the pieces fit together.
Result<void> CheckWhole(const json::object& document);

// Validates what only the start of an inbound finds, apart from its port.
Result<void> CheckStart(const json::object& inbound);

// Validates the section "fakedns", of which only a start opens the pools.
Result<void> CheckFakeDNS(const json::object& document);

// Puts `step` in front of an error, as the core chains its reasons. A panic is returned unchanged.
Result<void> Within(const std::string& step, Result<void> done);

}  // namespace standin
