/*
 * Keeps former subscription domains in a setting of their own, which NoteFormerSubDomain extends
 * and GetSubDomains appends to the current domain.
 */
#include "store/panel/sub_domains.h"

#include "base/text/text.h"

namespace store {
namespace {

// The key of a list with commas.
constexpr const char* formerDomains = "subDomainsBefore";

}  // namespace

Result<std::vector<std::string>> GetSubDomains(const Settings& settings) {
  std::vector<std::string> domains{TRY(settings.Get<&AllSetting::SubDomain>())};
  if (const auto former = TRY(settings.GetStored(formerDomains)))
    std::ranges::copy(Split(*former, ','), std::back_inserter(domains));
  return domains;
}

Result<void> NoteFormerSubDomain(Settings& settings, const std::string& before) {
  const auto former = TRY(settings.GetStored(formerDomains));
  if (!former) return settings.SetString(formerDomains, before);
  // Keeps the list free of duplicates: with "a,b" stored, noting "b" changes nothing, and noting
  // "c" stores "a,b,c".
  if (std::ranges::count(Split(*former, ','), before)) return {};
  return settings.SetString(formerDomains, *former + "," + before);
}

}  // namespace store
