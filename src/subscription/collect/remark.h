// The templates from which display names are made, such as "{{INBOUND}}-{{EMAIL}}|{{TRAFFIC_LEFT}}".
//
// A template consists of segments separated by "|". A segment is dropped if none of its variables has
// anything to show.
#pragma once

#include <span>

#include "base/time/time_zone.h"
#include "model/clients/client.h"
#include "model/inbounds/inbound.h"

namespace subscription {

// What the variables of a template are taken from.
struct RemarkContext {
  const ::Client& Client;
  const ClientTraffic& Traffic;
  const ::Inbound* Inbound = nullptr;
  std::string_view Host = {};  // the endpoint's own remark
  std::string_view Transport = {};
  std::string_view Security = {};
  UnixMs Now = 0;
  TimeZone Zone = TimeZone::Utc();  // for dates
};

// One "{{NAME}}" in a text. Start and End are byte offsets and enclose the braces.
struct RemarkToken {
  std::string_view Name;
  std::size_t Start = 0;
  std::size_t End = 0;
};

std::vector<RemarkToken> RemarkTokens(std::string_view text);

// Returns "" for an unknown name.
std::string RemarkVarValue(std::string_view name, const RemarkContext& context);

std::string ExpandRemarkVars(std::string_view text, const RemarkContext& context);

// Groups of variables.
enum RemarkVars {
  UsageVars = 1,  // traffic, expiry and status
  IdentityVars = 2,  // EMAIL and USERNAME
  LinkShapeVars = 4,  // PROTOCOL, TRANSPORT and SECURITY
};

// Removes the variables of these groups, a sum of RemarkVars, and the literal text around them.
std::string FilterRemarkTemplate(std::string_view text, int groups);

}  // namespace subscription
