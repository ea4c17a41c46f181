// Who decides a field of an inbound that a node serves: people, on either panel, or each panel for itself.
#pragma once

#include "model/inbounds/inbound.h"

// Returns the fields that a master pushes to its node and takes over from there, beside the settings and the
// tag. A new field is one of them, unless the source lists it among the others.
const std::vector<Field>& PushedInboundFields();

// Returns these fields as a JSON object.
std::string PushedForm(const Inbound& inbound);

// Returns what a panel notes for itself, such as counters, and no edit changes.
const std::vector<Field>& NotedInboundFields();
