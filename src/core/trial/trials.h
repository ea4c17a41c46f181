// Asks the core about an inbound or a template before it is stored.
//
// A change fails only for a fault that it brings: if what it replaces is refused with the same words, it
// passes. Everything passes while no core is installed. A call may start a few processes, however many
// clients there are, so never make one inside a write. Thread-safe.
#pragma once

#include "core/assembly/builder.h"
#include "core/trial/targets.h"

namespace core {

// An inbound as it would be stored. Its clients don't matter (see model/protocols/readable.h).
struct Candidate {
  const Inbound& Row;
  json::array Fallbacks;  // see store/inbounds/fallbacks.h
};

class Trials {
 public:
  Trials(const Environment& environment, const store::Settings& settings, Loader& loader,
         const Builder& builder)
      : environment_(environment), settings_(settings), loader_(loader), builder_(builder) {}

  // Fails if the core refuses the inbound or can't start it, or if another program has its port. `before` is
  // the enabled inbound that it replaces, if any. Inbounds of nodes and of the panel's own servers pass.
  Result<void> TryInbound(const Candidate& inbound, const Candidate* before) const;

  // Fails if the configuration can't be built from the template, if the core refuses it or can't be run, if a
  // listener of the template wouldn't get its port, or if the panel couldn't reach the core's API any more.
  // Also fails, even without a core, if a rule or an outbound leads to an outbound that isn't there.
  Result<void> TryTemplate(const std::string& text) const;

 private:
  // `ownSocket` is the Unix socket of the inbound that is replaced, or "".
  Result<void> judgeInbound(const Config& variables, InboundConfig sample,
                            const std::string& ownSocket) const;
  Result<void> judgeTemplate(const std::string& text) const;
  Result<void> checkTargets(const std::string& text) const;
  std::vector<MissingTarget> missingTargets(const std::string& text) const;

  const Environment& environment_;
  const store::Settings& settings_;
  Loader& loader_;
  const Builder& builder_;
};

}  // namespace core
