// A stored inbound in the form that the core takes.
#pragma once

#include "core/document.h"
#include "model/inbound.h"

namespace core {

// Always valid JSON. A stored text that does not read becomes one that the core refuses.
InboundConfig GenXrayInboundConfig(const Inbound& inbound);

// The same for documents that are parsed already: takes out what only the panel and its links need, and
// renames what the core calls otherwise.
void ToCoreForm(std::string_view protocol, json::object& settings, json::object& stream);

// Stored methods that the core no longer knows, and methods of single clients. Answers whether it changed
// any.
bool HealShadowsocksClientMethods(json::object& settings);

}  // namespace core
