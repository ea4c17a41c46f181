// The form in which an inbound is pushed to a node.
#pragma once

#include "model/inbounds/inbound.h"
#include "runtime/node/api.h"

namespace runtime {

// `tagThere` is the inbound's tag on the node. Leaves out what the node has values of its own for, such as
// ids and counters. If the inbound has a certificate both as text and as a file, only the text is sent, since
// the file exists on this machine.
NodeForm InboundForm(const Inbound& inbound, const std::string& tagThere);

// Identifies the pushed form, whatever tag it gives the inbound.
std::string FingerprintOf(const NodeForm& form);

// Identifies what a push of an inbound would overwrite. Master and node must get the same for an inbound that
// the node has reported, whatever their versions are: never change it.
std::string StateOf(const Inbound& inbound);

}  // namespace runtime
