// The operator's own subscription page: a template in the folder of the setting subThemeDir. Its language is
// described in docs/subscription-page.md. Thread-safe.
#pragma once

#include <filesystem>
#include <memory>

#include "base/json/json.h"
#include "base/threads/guarded.h"

namespace subscription {

class Theme {
 public:
  // Fills in the folder's template, which is parsed again whenever its file has changed. Returns nullopt, and
  // logs why, if the default page has to serve.
  std::optional<std::string> Render(const std::string& folder, const json::object& data);

 private:
  struct Template;

  // Returns null if the folder has no template.
  Result<std::shared_ptr<Template>> loadSubTemplate(const std::filesystem::path& folder);

  Guarded<std::shared_ptr<Template>> cached_;
};

}  // namespace subscription
