// The part of a merge that concerns until when a client is served, how much he may use, and whether he is
// enabled. These travel together with the operator's change that has set them, on whichever panel that was:
// the latest one counts. What a panel's charge makes of them counts for that panel alone.
#pragma once

#include "nodes/sync/plan.h"

namespace nodes {

// Takes over the terms that were changed on the node: adds them to the plan's States, and updates the
// clients' rows in it. Call it for each inbound before its settings are edited otherwise. Notes there whom
// the node has ended or renewed by itself, and would again if it got other terms.
void TakeTerms(const MergeContext& context, InboundRow& inbound, MergePlan& plan);

}  // namespace nodes
