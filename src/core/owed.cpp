#include "core/owed.h"

#include <algorithm>
#include <cassert>

#include <fmt/format.h>

#include "base/text/text.h"

namespace core {
namespace {

constexpr std::size_t mostReasons = 5;

}  // namespace

void Owed::Add(Debt debt, const std::string& reason, std::chrono::milliseconds wait) {
  assert(!reason.empty());  // or Take would say that nothing is owed
  const Moment due = std::chrono::steady_clock::now() + wait;
  const auto entries = entries_.Lock();
  Entry& entry = (*entries)[std::to_underlying(debt)];
  entry.Due = entry.Reasons.empty() ? due : std::min(entry.Due, due);
  if (std::ranges::find(entry.Reasons, reason) != entry.Reasons.end()) return;
  if (entry.Reasons.size() < mostReasons) entry.Reasons.push_back(reason);
  else ++entry.More;
}

bool Owed::IsDue(Debt debt) const {
  const auto entries = entries_.Lock();
  const Entry& entry = (*entries)[std::to_underlying(debt)];
  return !entry.Reasons.empty() && entry.Due <= std::chrono::steady_clock::now();
}

void Owed::MakeAllDue() {
  const auto entries = entries_.Lock();
  for (Entry& entry : *entries) entry.Due = Moment::min();
}

std::string Owed::Take(Debt debt) {
  const auto entries = entries_.Lock();
  const Entry entry = std::exchange((*entries)[std::to_underlying(debt)], Entry());
  std::string reasons = Join(entry.Reasons, "; ");
  if (entry.More) reasons += fmt::format("; and {} more", entry.More);
  return reasons;
}

}  // namespace core
