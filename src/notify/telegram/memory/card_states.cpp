#include "notify/telegram/memory/card_states.h"

#include <fmt/format.h>

#include "base/encoding/hash.h"

namespace notify::telegram {
namespace {

constexpr std::size_t stateLength = 8;  // the data of a button has little room

}  // namespace

std::string CardStates::wordFor(const Subject& subject, int changes) const {
  return Sha256Hex(fmt::format("{} {} {} {}", process_, changes, subject.Name, subject.Values))
      .substr(0, stateLength);
}

std::string CardStates::Of(const Subject& subject) const {
  const auto changes = changes_.Lock();
  const auto found = changes->find(subject.Name);
  return wordFor(subject, found == changes->end() ? 0 : found->second);
}

bool CardStates::Begin(const Subject& subject, const std::string& state) {
  const auto changes = changes_.Lock();
  int& count = (*changes)[subject.Name];
  if (state != wordFor(subject, count)) return false;
  ++count;
  return true;
}

void CardStates::Undo(const Subject& subject, const std::string& state) {
  const auto changes = changes_.Lock();
  int& count = (*changes)[subject.Name];
  const bool isLatest = state == wordFor(subject, count - 1);
  if (isLatest) --count;
}

}  // namespace notify::telegram
