// The part of a merge that concerns the traffic and the limits of clients.
#pragma once

#include "nodes/sync/plan.h"

namespace nodes {

// How far the node's view of its clients counts.
struct ClientsView {
  bool MayBeBehind = false;  // the node may lack changes of this panel
  bool MayKnowMore = false;  // see runtime::TrafficSnapshot

  std::unordered_set<std::string> CountedElsewhere;  // clients whose traffic isn't charged from this report

  // The emails under which the node has somebody else by now, as whoever had them was deleted there. The rows
  // in the plan are those of the new clients already.
  std::unordered_set<std::string> Newcomers;

  // What remains of NodeClientTraffic::Moved, by the id of that row.
  std::unordered_map<std::int64_t, std::string> Moved;
};

// Updates the clients' rows in `plan` to what will be stored, and removes those whose limits the node may
// keep to itself.
ClientsPlan PlanClients(const MergeContext& context, const runtime::TrafficSnapshot& report,
                        const ClientsView& view, MergePlan& plan);

}  // namespace nodes
