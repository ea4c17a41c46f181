// The part of a merge that concerns the clients that inbounds list in their settings.
#pragma once

#include "nodes/sync/plan_clients.h"

namespace nodes {

// Adds what it plans to `plan`, and updates the clients' rows there to what will be stored.
class EntriesPlanner {
 public:
  EntriesPlanner(db::Handle& handle, const MergeContext& context, const ClientsView& view, MergePlan& plan)
      : handle_(handle), context_(context), view_(view), plan_(plan) {}

  // Finds the clients who are on the node's inbounds there, but not here. Of those who have come back there,
  // the later form counts.
  Result<void> FindAbsent();

  // Plans what those who have left here take along from the node.
  void PlanLeavers();

  // Edits the settings of a stored inbound into the form that is to be stored. Returns whether the node has
  // exactly that.
  Result<bool> Plan(InboundRow& row);

  // Edits the settings of an inbound that is taken over from the node into the form that is to be stored.
  Result<void> PlanAdoption(EntriesPlan& adoption);

 private:
  using Emails = std::unordered_set<std::string>;
  using Rows = std::unordered_map<std::string, ClientTraffic>;  // by email

  bool noteBehind(const Inbound& stored, bool isBehind);
  bool comesBack(const json::array& difference);
  Rows leaveAlone(const InboundRow& row);
  const Emails& awaited();
  const SettingsDocument& seenOf(const InboundRow& row);
  const json::object* findSeen(const InboundRow& row, const std::string& email);
  bool isAbsent(const ReportedClient& client) const;
  bool hasLeft(const ReportedClient& client, const InboundRow& inbound);
  Emails findJoining(const Emails& attached, const SettingsDocument& settings);
  Result<bool> keepOwnValues(const SettingsDocument& stored, const Emails& joining, InboundRow& row,
                             std::vector<changes::ClientValues>& common);

  db::Handle& handle_;
  const MergeContext& context_;
  const ClientsView& view_;
  MergePlan& plan_;
  StoredNode& here_ = plan_.Here;
  std::optional<Emails> awaited_;
  std::vector<std::pair<const ReportedClient*, const InboundRow*>> left_;
  std::map<std::int64_t, SettingsDocument> seen_;  // see SettingsSeen; by inbound id, as far as needed
};

}  // namespace nodes
