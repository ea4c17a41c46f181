// The core's configuration while it is built. The sections that steps look into are parsed once, changed in
// place and written once; a missing section is null.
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
  Config Rest;  // the sections that nobody looks into

  static Result<Draft> Open(const std::string& configTemplate);
  Config Finish() &&;

  bool HasInbound(std::string_view tag) const;
};

// The parts of a section for additions: a missing one is made, null when another value is in its place.
json::object* SectionObject(json::value& section);
json::array* SectionArray(json::value& section);

}  // namespace core
