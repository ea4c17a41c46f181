// Asks the core about an inbound or a template before it is stored.
//
// A change fails only for a fault that it brings: if what it replaces is refused with the same words, it
// passes. Everything passes while no core is installed. A call may start a few processes, however many
// clients there are, so never make one inside a write. Thread-safe.
#pragma once

#include "core/assembly/builder.h"
#include "core/trial/targets.h"
#include "store/outbounds/references.h"

namespace core {

// An inbound as it would be stored. Its clients don't matter (see model/protocols/readable.h).
struct Candidate {
  const Inbound& Row;
  json::array Fallbacks;  // see store/inbounds/fallbacks.h
};

class Trials {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    const store::Settings& Settings;
    core::Loader& Loader;
    const core::Builder& Builder;
    net::OwnHosts& Hosts;
  };
  explicit Trials(Sources sources) : sources_(sources) {}

  // Looks up the names of the sites to which the inbound sends strangers, which takes seconds while DNS
  // doesn't answer. Call it before taking locks: TryInbound waits for names only if they are still unknown.
  void LookUpSites(const Inbound& inbound) const {
    if (!inbound.NodeID) sendsHere({inbound, {}});
  }

  // Fails if the core refuses the inbound or can't start it, if another program has its port, or if it would
  // send strangers back to itself. `before` is the enabled inbound that it replaces, if any. Inbounds of
  // nodes pass, and those of the panel's own servers are only asked where they send strangers.
  Result<void> TryInbound(const Candidate& inbound, const Candidate* before) const;

  // Fails if the configuration can't be built from the template, if the core refuses it or can't be run, if a
  // listener of the template wouldn't get its port, or if the panel couldn't reach the core's API any more.
  // Also fails, even without a core, if an outbound isn't there to which a rule, another outbound or the
  // panel's own connections lead, or if connections would come back to this server and leave it by the same
  // outbound again. What is stored under the old tag of a renamed outbound follows it.
  Result<void> TryTemplate(const std::string& text, const store::OutboundRenames& renamed = {}) const;

 private:
  bool sendsHere(const Candidate& inbound) const;
  Result<void> checkCircle(const Candidate& inbound, const Candidate* before) const;

  // `ownSocket` is the Unix socket of the inbound that is replaced, or "".
  Result<void> judgeInbound(const Config& variables, InboundConfig sample,
                            const std::string& ownSocket) const;
  enum class Lists { AreRefused, AreEmpty };  // what becomes of missing ones
  Result<void> judgeTemplate(const std::string& text, Lists missing) const;
  Result<void> checkTargets(const std::string& text, const store::OutboundRenames& renamed) const;
  std::vector<MissingTarget> missingTargets(const std::string& text) const;

  const Sources sources_;
};

}  // namespace core
