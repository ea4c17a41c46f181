// Converts a stored inbound into an inbound of the core's configuration.
#pragma once

#include "core/config/document.h"
#include "model/inbounds/inbound.h"

namespace core {

// The result is always valid JSON. Settings or stream settings that don't parse become a JSON string, which
// the core refuses.
InboundConfig GenXrayInboundConfig(const Inbound& inbound);

// Like GenXrayInboundConfig, but uses `settings` and `stream` instead of the stored ones. Removes the fields
// that only the panel and share links need, flows that the inbound doesn't carry, and clients that are
// switched off, and renames what the core knows by another name. Leaves out, with a warning, the clients that
// the core can't read or tell apart (model/protocols/readable.h). An inbound that would be open for lack of
// users gets a placeholder (config/placeholder.h).
InboundConfig ToCoreForm(const Inbound& inbound, json::value settings, json::value stream);

// Returns a client as CoreApi::AddUser takes it, with the same account as in ToCoreForm. `settings` are those
// of the inbound, with this client's entry alone. Returns nullopt if he is left out.
std::optional<json::object> ToCoreUser(const Inbound& inbound, const json::value& stream,
                                       json::object settings);

// Returns the members of a client's entry that the core reads beside the email, beginning with the
// credential. Empty for protocols without clients.
std::vector<std::string_view> ClientMembersOf(std::string_view protocol);

// Removes the panel's own fields and the masks that would stop or crash the core, and upgrades legacy forms.
// `tag` is for the warnings.
void CleanInboundStream(json::object& stream, const std::string& tag);

// Parses an inbound's settings or stream settings. A blank text gives an empty object; anything else that is
// not an object fails.
Result<json::value> ReadDocument(const RawJson& document);

}  // namespace core
