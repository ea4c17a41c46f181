#include "notify/telegram/memory/broadcast_drafts.h"

#include "base/random.h"

namespace notify::telegram {
namespace {

using Messages = BroadcastDrafts::Messages;

constexpr std::chrono::milliseconds betweenPieces(900);
constexpr std::size_t wordLength = 12;

}  // namespace

void BroadcastDrafts::SetPrompt(Actor actor, std::int64_t message) {
  const LockGuard lock(mutex_);
  prompts_[actor] = message;
}

bool BroadcastDrafts::ReplacePrompt(Actor actor, std::int64_t old, std::int64_t message) {
  const LockGuard lock(mutex_);
  const auto prompt = prompts_.find(actor);
  if (prompt == prompts_.end() || prompt->second != old) return false;
  prompt->second = message;
  return true;
}

std::int64_t BroadcastDrafts::TakePrompt(Actor actor) {
  const LockGuard lock(mutex_);
  const auto prompt = prompts_.extract(actor);
  return prompt ? prompt.mapped() : 0;
}

// A further message takes the draft's word away, so nobody consents to what he hasn't seen.
void BroadcastDrafts::Add(Actor actor, std::int64_t message, std::function<void(Messages)> finish) {
  const LockGuard lock(mutex_);
  Draft& draft = drafts_[actor];
  draft.messages.insert(message);
  draft.word.clear();
  tasks_.Start("telegram broadcast draft", [=, this, size = draft.messages.size()](const Context& life) {
    if (!life.Sleep(betweenPieces)) return;
    if (auto messages = finished(actor, size)) finish(*std::move(messages));
  });
}

// Returns nullopt if the draft no longer has that size.
std::optional<Messages> BroadcastDrafts::finished(Actor actor, std::size_t size) const {
  const LockGuard lock(mutex_);
  const auto found = drafts_.find(actor);
  if (found == drafts_.end() || found->second.messages.size() != size) return {};
  return Messages(found->second.messages.begin(), found->second.messages.end());
}

std::string BroadcastDrafts::Offer(Actor actor, const Messages& messages) {
  const LockGuard lock(mutex_);
  const auto found = drafts_.find(actor);
  if (found == drafts_.end() || !std::ranges::equal(found->second.messages, messages)) return "";
  return found->second.word = RandomLowerText(wordLength);
}

std::int64_t BroadcastDrafts::ReplaceCard(Actor actor, const std::string& word, std::int64_t card) {
  const LockGuard lock(mutex_);
  const auto found = drafts_.find(actor);
  if (found == drafts_.end()) return 0;  // he was quicker, and the card goes on with the broadcast
  if (found->second.word != word) return card;
  return std::exchange(found->second.card, card);
}

std::optional<Messages> BroadcastDrafts::Find(Actor actor, const std::string& word) const {
  const LockGuard lock(mutex_);
  const auto found = drafts_.find(actor);
  if (found == drafts_.end() || found->second.word.empty() || found->second.word != word) return {};
  return Messages(found->second.messages.begin(), found->second.messages.end());
}

Messages BroadcastDrafts::Drop(Actor actor) {
  const LockGuard lock(mutex_);
  const auto draft = drafts_.extract(actor);
  if (!draft) return {};
  return {draft.mapped().messages.begin(), draft.mapped().messages.end()};
}

void BroadcastDrafts::Stop() {
  tasks_.Stop();
  const LockGuard lock(mutex_);
  drafts_.clear();
  prompts_.clear();
}

}  // namespace notify::telegram
