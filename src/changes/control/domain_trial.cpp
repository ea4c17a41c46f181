#include "changes/control/domain_trial.h"

#include "base/logging/logger.h"

namespace changes {
namespace {

// The setting with the domain that is proposed or on trial, or "". The trial is on if the panel has started
// with that domain.
constexpr const char* onTrial = "webDomainOnTrial";

// The setting with the latest domain that has passed. Another proposal during a trial leaves it.
constexpr const char* trusted = "webDomainBefore";

Result<bool> isOnTrial(const store::Settings& settings, const std::string& domain) {
  return !domain.empty() && TRY(settings.GetStored(onTrial)) == domain;
}

}  // namespace

Result<void> DomainTrial::Propose(const std::string& before) {
  store::Settings::Texts texts{{onTrial, TRY(settings_.Get<&AllSetting::WebDomain>())}};
  if (!TRY(isOnTrial(settings_, before))) texts[trusted] = before;
  return settings_.SetAll(texts);
}

void DomainTrial::Start() {
  const auto domain = settings_.Get<&AllSetting::WebDomain>();
  isOn_ = domain && isOnTrial(settings_, *domain).value_or(false);
}

void DomainTrial::Pass() {
  if (!isOn_) return;
  const auto stored = settings_.SetString(onTrial, "");
  if (!logger::WarnIfFailed(stored, "the panel's new domain stays on trial")) isOn_ = false;
}

Result<bool> DomainTrial::End() {
  if (!isOn_) return false;
  const std::string domain = TRY(settings_.Get<&AllSetting::WebDomain>());
  if (!TRY(isOnTrial(settings_, domain))) return false;  // there is a newer one already
  const std::string before = TRY(settings_.GetStored(trusted)).value_or("");
  TRY(settings_.SetAll({{KeyOf(&AllSetting::WebDomain), before}, {onTrial, ""}}));
  isOn_ = false;
  logger::Warning("nobody has logged in under the panel's new domain {}, so it is taken back", domain);
  return true;
}

}  // namespace changes
