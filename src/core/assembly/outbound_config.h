// Fits outbounds to the core, which refuses or misreads some forms.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns the outbound in the form in which a core gets it, wherever it comes from: the template, a share
// link, a provider. Respells or removes what a core refuses, as one refused outbound would keep the whole
// core from starting, and lets it make no network device on its machine. An outbound in this form stays as it
// is.
//
// What is stored keeps the form in which it was written.
json::object OutboundForCore(json::object outbound);

// Returns a value that is no object unchanged.
json::value OutboundForCore(json::value outbound);

// Whether the core still has the outbound's transport, and can combine it with REALITY if that is asked for.
bool HasKnownTransport(const json::object& outbound);

}  // namespace core
