// An inbound that is being prepared for storing, with its settings and stream settings parsed.
//
//   Draft draft = TRY(Draft::Of(std::move(inbound)));
//   TRY(draft.Complete(database, nullptr));
//   ... edits of draft.Settings ...
//   draft.Finish();  // draft.Inbound is what to store
#pragma once

#include "base/process/environment.h"
#include "db/handle.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"

namespace changes {

struct Draft {
  // Parses the inbound and normalizes its fields and stream settings. Fails if the settings don't parse.
  static Result<Draft> Of(::Inbound inbound);

  // Validates the inbound and fills in what its protocol needs, such as keys. `old` is the inbound that this
  // one replaces, or null for a new one.
  Result<void> Complete(db::Handle& handle, const ::Inbound* old);

  // Takes the fallbacks out of the settings into Fallbacks, as they have a table of their own. Leaves those
  // alone that `stored` has, too: the settings of the inbound that this one replaces, or null for a new one.
  Result<void> TakeFallbacks(const json::value& stored);

  // Serializes Settings back into Inbound.
  void Finish() { Inbound.Settings.Text = Settings.Text(); }

  // Returns the emails of the entries.
  std::vector<std::string> Emails() const;

  // Returns the mask of the transports on which the inbound listens; see InboundTransports.
  unsigned Transports() const;

  ::Inbound Inbound;
  SettingsDocument Settings;
  json::value Stream;  // null if the stream settings are empty or don't parse
  std::optional<std::vector<InboundFallback>> Fallbacks;  // to store; nullopt: those that are there stay
};

// Sets VLESS' "encryption" and the key that verifies REALITY's signature where they are missing, or still
// those of other secret keys in `old`, the inbound that is replaced. `old` is null for a new one. May run the
// core.
Result<void> CompleteClientKeys(const Environment& environment, const Inbound* old, Draft& draft);

}  // namespace changes
