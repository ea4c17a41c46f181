// The part of a merge that concerns the clients that inbounds list in their settings.
#pragma once

#include "nodes/sync/plan.h"

namespace nodes {

// Adds what it plans to `plan`. Updates the rows in `here` to what will be stored.
class EntriesPlanner {
 public:
  EntriesPlanner(db::Handle& handle, const MergeContext& context, StoredNode& here, MergePlan& plan)
      : handle_(handle), context_(context), here_(here), plan_(plan) {}

  // Changes the reported settings into the form that is to be stored. `isBehind` tells whether the node is
  // known to lack changes of this panel. Returns whether the node has exactly what is to be stored.
  Result<bool> Plan(const Inbound& stored, ReportedInbound& reported, bool isBehind);

  // The same for an inbound that is taken over from the node with these settings.
  Result<void> PlanAdoption(AdoptionPlan& adoption, SettingsDocument& settings);

 private:
  using Emails = std::unordered_set<std::string>;
  using Rows = std::unordered_map<std::string, ClientTraffic>;  // by email

  bool noteBehind(const Inbound& stored, bool isBehind);
  bool comesBack(const json::array& difference);
  Rows giveWay(const SettingsDocument& settings);
  Emails findJoining(const Emails& attached, const SettingsDocument& settings);
  Result<bool> keepOwnValues(std::int64_t inboundId, const SettingsDocument& stored, const Emails& joining,
                             SettingsDocument& settings, std::vector<changes::ClientValues>& common);
  SettingsDocument seenSettings(std::int64_t inboundId) const;

  db::Handle& handle_;
  const MergeContext& context_;
  StoredNode& here_;
  MergePlan& plan_;
};

}  // namespace nodes
