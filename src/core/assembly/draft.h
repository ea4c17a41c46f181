// The core's configuration while it is being assembled. The sections that the steps edit are parsed once,
// changed in place and serialized once. A missing section is null.
#pragma once

#include "core/config/document.h"

namespace core {

struct Draft {
  json::value Log;
  json::value Routing;
  json::value DNS;
  json::value Outbounds;
  json::value Policy;
  json::value API;
  std::vector<InboundConfig> Inbounds;
  Config Rest;  // the sections that no step edits

  // Parses the template.
  static Result<Draft> Open(const std::string& configTemplate);

  // Serializes the sections with sorted keys, so that equal drafts give equal bytes.
  Config Finish() &&;

  bool HasInbound(std::string_view tag) const;

  // Returns null if there is no such outbound.
  const json::value* FindOutbound(std::string_view tag) const;
};

// Returns the section as an object, creating it if it is missing. Returns null if it has another type.
json::object* SectionObject(json::value& section);

// Returns the section as an array, creating it if it is missing. Returns null if it has another type.
json::array* SectionArray(json::value& section);

}  // namespace core
