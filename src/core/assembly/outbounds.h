// The steps that edit the "outbounds" section of the core's configuration. Each leaves a section of the wrong
// type unchanged.
#pragma once

#include "core/assembly/draft.h"
#include "core/program/loader.h"
#include "store/panel/lead.h"

namespace core {

// Removes these outbounds and notes them in the draft. Connections that rules send to a removed one then
// fail; a balancer that has no other takes its fallback, or else the default route. The first outbound is
// replaced by one that blocks, as otherwise the next would take what no rule takes.
void LeaveOutOutbounds(Draft& draft, RefusedOutbounds outbounds);

// Leaves out tunnels without a key. Unless this panel leads, leaves out all of them: the other one has the
// same keys, and would lose its connection.
void LeaveOutTunnels(Draft& draft, store::Lead lead);

// Applies OutboundForCore to each outbound.
void ConvertOutbounds(json::value& outbounds);

// Gives a tag to each outbound that has none: only so does the access log tell by which inbound a connection
// came.
void TagAllOutbounds(json::value& outbounds);

// Validates the XDRIVE outbounds with the loader and leaves out those that it refuses, because one refused
// outbound would keep the whole core from starting. May start a process. Call it when all have tags.
void DropXDriveOutboundsRefusedByCore(Draft& draft, Loader& loader);

// The outbounds that the enabled outbound subscriptions add to those of the template.
struct SubscriptionOutbounds {
  std::vector<json::value> First;  // placed before the template's
  std::vector<json::value> Last;  // placed after the template's
};

// Removes those whose tag is taken by one of `own` or an earlier one, because the core refuses duplicate
// tags. Returns how many.
int RemoveTakenTags(SubscriptionOutbounds& subscriptions, const json::value& own);

// Logs how many were left out by RemoveTakenTags.
void MergeSubscriptionOutbounds(json::value& outbounds, SubscriptionOutbounds subscriptions);

// Keeps clients from the core's API and metrics, and from the bridges that are in the configuration. None of
// these asks for a login. Blocks them in each "freedom" outbound, ahead of the first of its "finalRules" that
// names no port or a range, so only an operator who names the very port opens it. A routing rule on addresses
// doesn't match a name that leads to them.
void HideCorePorts(Draft& draft);

// Keeps balancers from leading anybody to an outbound that isn't the operator's. They select by how tags
// begin, and "a" would also select the core's "api", so that becomes "~:api". A balancer that selects all
// gets a list of the operator's. Call it when these are complete, and before any step that asks what a
// balancer selects.
void HideFromBalancers(Draft& draft);

// Returns the ports of the core's API and metrics.
std::string CorePorts(const Config& config);

// For a configuration whose API or metrics got other ports after HideCorePorts: blocks those in place of
// `hidden`.
void HideMovedPorts(Config& config, const std::string& hidden);

}  // namespace core
