// The part of a merge that concerns the clients that inbounds list in their settings.
#pragma once

#include "nodes/sync/plan_clients.h"

namespace nodes {

// Adds what it plans to `plan`, and updates the clients' rows there to what will be stored.
class EntriesPlanner {
 public:
  EntriesPlanner(const MergeContext& context, const ClientsView& view, MergePlan& plan)
      : context_(context), view_(view), plan_(plan) {}

  // Gives the inbound's clients, as reported, those values that count more here, and notes which of the
  // others this panel is to take over.
  void MergeValues(InboundRow& row);

  // Edits the settings of a stored inbound into the form that is to be stored. Returns whether the node has
  // exactly that.
  bool Plan(InboundRow& row);

  // Edits the settings of an inbound that is taken over from the node into the form that is to be stored.
  void PlanAdoption(EntriesPlan& adoption);

 private:
  using Emails = std::unordered_set<std::string>;
  using Rows = std::unordered_map<std::string, ClientTraffic>;  // by email

  bool comesBack(const json::array& difference);
  Rows leaveAlone(const InboundRow& row);
  const SettingsDocument& seenOf(const InboundRow& row);
  const json::object* findSeen(const InboundRow& row, const std::string& email);
  bool mergeEntry(InboundRow& row, const json::object& ours, bool isJoining, json::object& entry);
  std::vector<changes::ClientValues> takeCommon(const InboundRow& row);
  Emails findJoining(const Emails& attached, const SettingsDocument& settings);

  const MergeContext& context_;
  const ClientsView& view_;
  MergePlan& plan_;
  StoredNode& here_ = plan_.Here;
  std::map<std::int64_t, std::vector<changes::ClientValues>> taken_;  // by inbound id
  std::map<std::int64_t, SettingsDocument> seen_;  // see SettingsSeen; by inbound id, as far as needed
};

}  // namespace nodes
