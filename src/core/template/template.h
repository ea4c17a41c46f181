// The operator's template of the core's configuration, the setting "xrayTemplateConfig".
//
// What is stored was checked before, and the panel's own routing rules in it are kept in order. Changes of a
// part of it begin again when somebody else stored a template meanwhile. They may start a process: never call
// them inside a write. Any thread may use it.
#pragma once

#include <map>

#include "core/template/check.h"
#include "store/panel/settings.h"

namespace core {

class Template {
 public:
  Template(store::Settings& settings, Loader& loader, TemplateHooks hooks)
      : settings_(settings), loader_(loader), hooks_(std::move(hooks)) {}

  // What is stored, or the panel's own one. One that is stored in a wrapper is taken out of it for good.
  Result<std::string> GetXraySetting();

  Result<void> SaveXraySetting(const std::string& text);

  // Keep the routing rules in step with the inbounds. They answer whether the template changed, for the core
  // needs a restart then.
  Result<bool> PropagateInboundTagRename(const std::string& from, const std::string& to);
  Result<bool> RemoveInboundTagReferences(const std::string& tag);

  // New WARP credentials, and what the registration answered, go into the outbound "warp", if there is one.
  using WarpData = std::map<std::string, std::string>;
  Result<void> UpdateWarpXraySetting(const WarpData& data, const json::value& registration);

 private:
  Result<std::string> prepare(const std::string& text) const;
  Result<bool> edit(const std::function<bool(json::value&)>& change);

  store::Settings& settings_;
  Loader& loader_;
  const TemplateHooks hooks_;
};

// Templates came wrapped into {"xraySetting": ...}, also several times over.
std::string UnwrapXrayTemplateConfig(std::string text);

}  // namespace core
