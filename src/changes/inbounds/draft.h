// An inbound on its way into the table, with its documents parsed.
//
//   Draft draft = TRY(Draft::Of(std::move(inbound)));
//   TRY(draft.Complete(database, nullptr));
//   ... edits of draft.Settings ...
//   draft.Finish();  // draft.Inbound is what to store
#pragma once

#include "db/handle.h"
#include "model/inbounds/document.h"
#include "model/inbounds/inbound.h"

namespace changes {

// A master has the certificates of its inbounds, and sends their clients along.
enum class Sender { Panel, Master };

struct Draft {
  // With its fields and stream settings in the form that is stored.
  static Result<Draft> Of(::Inbound inbound);

  // Refuses what can't be served, and fills in what the protocol needs. `stored` are the settings of the
  // inbound that this one replaces, or null.
  Result<void> Complete(db::Handle& handle, const json::value& stored);

  void Finish() { Inbound.Settings.Text = Settings.Text(); }

  unsigned Transports() const;

  ::Inbound Inbound;
  SettingsDocument Settings;
  json::value Stream;  // null when it doesn't read
};

}  // namespace changes
