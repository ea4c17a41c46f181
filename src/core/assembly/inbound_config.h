// A stored inbound in the form that the core takes.
#pragma once

#include "core/config/document.h"
#include "model/inbounds/inbound.h"

namespace core {

// Always valid JSON. A stored text that does not read becomes one that the core refuses.
InboundConfig GenXrayInboundConfig(const Inbound& inbound);

// The same with other settings and stream settings than the stored ones. Takes out what only the panel and
// its links need, and renames what the core calls otherwise.
InboundConfig ToCoreForm(const Inbound& inbound, json::value settings, json::value stream);

// The settings or stream settings of an inbound, always an object. A blank text stands for an empty one.
Result<json::value> ReadDocument(const RawJson& document);

// Stored methods that the core no longer knows, and methods of single clients. Answers whether it changed
// any.
bool HealShadowsocksClientMethods(json::object& settings);

}  // namespace core
