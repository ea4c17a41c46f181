// Reads and changes the operator's template of the core's configuration, the setting "xrayTemplateConfig".
//
// Every change is validated, and the rules that the panel depends on are restored (core/template/edits.h). A
// partial change is retried if the template was stored by somebody else in the meantime. Any method without a
// store::Write may write and start a process, so never call one inside a write. Thread-safe.
#pragma once

#include <map>

#include "core/template/check.h"
#include "store/panel/settings.h"

namespace core {

class Template {
 public:
  Template(store::Settings& settings, Loader& loader, TemplateHooks hooks)
      : settings_(settings), loader_(loader), hooks_(std::move(hooks)) {}

  // Returns the stored template, or the default one. A wrapped template (see UnwrapXrayTemplateConfig) is
  // unwrapped and stored again.
  Result<std::string> GetXraySetting();

  // Validates and stores a whole template. What the panel itself sends through the renamed outbounds follows
  // them. Doesn't apply it to the core.
  Result<void> SaveXraySetting(const std::string& text, const store::OutboundRenames& renamed = {});

  // Has the template follow a renamed client, in the write that renames him. Returns whether the template
  // changed, in which case the core must be updated.
  Result<bool> PropagateClientRename(store::Write& write, const std::string& from, const std::string& to);

  using WarpData = std::map<std::string, std::string>;

  // Writes new WARP credentials and the registration response into the outbound "warp", if there is one.
  // Fails if the core refuses the result.
  Result<void> UpdateWarpXraySetting(const WarpData& data, const json::value& registration);

 private:
  using Check = Result<std::string> (Template::*)(const std::string& text) const;
  Result<std::string> prepare(const std::string& text) const;
  Result<std::string> prepareAndTry(const std::string& text) const;
  Result<bool> edit(const std::function<bool(json::value&)>& change, Check check);

  store::Settings& settings_;
  Loader& loader_;
  const TemplateHooks hooks_;
};

// These have the stored template follow an inbound, in the write that changes its tag or deletes it. They
// return whether the template changed, in which case the core must be updated. See RemoveInboundTag for what
// becomes of a rule without its inbound.
Result<bool> PropagateInboundTagRename(store::Write& write, const store::Settings& settings,
                                       const std::string& from, const std::string& to);
Result<bool> RemoveInboundTagReferences(store::Write& write, const store::Settings& settings,
                                        const std::string& tag);

// Removes the private keys of all WireGuard and AmneziaWG outbounds of the stored template. Until the
// operator gives them new ones, they aren't used. Returns whether there were any.
Result<bool> RemoveTunnelKeys(store::Write& write, const store::Settings& settings);

// Whether rules or outbounds of the stored template name an inbound of this tag.
Result<bool> NamesInbound(db::Handle& handle, const store::Settings& settings, const std::string& tag);

// Removes the wrappers {"xraySetting": ...} in which a template may have been saved, up to eight levels deep.
std::string UnwrapXrayTemplateConfig(std::string text);

}  // namespace core
