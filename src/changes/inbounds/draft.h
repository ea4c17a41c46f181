// An inbound on its way into the table, with its documents parsed.
//
//   Draft draft = TRY(Draft::Of(std::move(inbound)));
//   TRY(draft.Normalize(database, nullptr));
//   ... edits of draft.Settings ...
//   draft.Finish();  // draft.Inbound is what to store
#pragma once

#include "db/handle.h"
#include "model/inbound.h"
#include "model/settings_document.h"

namespace changes {

// A master has the certificates of its inbounds, and sends their clients along.
enum class Sender { Panel, Master };

struct Draft {
  static Result<Draft> Of(::Inbound inbound);

  // Brings fields and documents into the form that is stored, and refuses what can't be served. `stored` is
  // the inbound that this one replaces, or null.
  Result<void> Normalize(db::Handle& handle, const ::Inbound* stored);

  void Finish() { Inbound.Settings.Text = Settings.Text(); }

  ::Inbound Inbound;
  SettingsDocument Settings;
  json::value Stream;  // null when it doesn't read

 private:
  Result<void> normalizeStream();
};

// An MTProto inbound whose connections leave through the core, which has a way in for it.
bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings);
bool MtprotoRoutesThroughXray(const Inbound& inbound);

}  // namespace changes
