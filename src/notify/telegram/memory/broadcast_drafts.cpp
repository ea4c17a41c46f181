#include "notify/telegram/memory/broadcast_drafts.h"

#include "base/random.h"

namespace notify::telegram {
namespace {

using Messages = BroadcastDrafts::Messages;

constexpr std::chrono::milliseconds betweenPartsOfAlbum(900);
constexpr std::size_t wordLength = 12;

}  // namespace

void BroadcastDrafts::Collect(Actor actor, const std::string& album, std::int64_t message,
                              std::function<void(Messages)> finish) {
  const std::lock_guard lock(mutex_);
  Draft& draft = drafts_[actor];
  if (draft.album != album) draft = {.album = album};
  draft.messages.push_back(message);
  tasks_.Start("telegram album", [=, this, size = draft.messages.size()](const Context& life) {
    if (!life.Sleep(betweenPartsOfAlbum)) return;
    Messages messages;
    {
      const std::lock_guard later(mutex_);
      const auto found = drafts_.find(actor);
      if (found == drafts_.end() || found->second.album != album || found->second.messages.size() != size)
        return;
      messages = std::move(found->second.messages);
      drafts_.erase(found);
    }
    std::ranges::sort(messages);
    messages.erase(std::ranges::unique(messages).begin(), messages.end());
    finish(std::move(messages));
  });
}

std::string BroadcastDrafts::Offer(Actor actor, Messages messages) {
  std::string word = RandomLowerText(wordLength);
  const std::lock_guard lock(mutex_);
  drafts_[actor] = {.word = word, .messages = std::move(messages)};
  return word;
}

std::optional<Messages> BroadcastDrafts::Find(Actor actor, const std::string& word) const {
  const std::lock_guard lock(mutex_);
  const auto found = drafts_.find(actor);
  if (found == drafts_.end() || found->second.word.empty() || found->second.word != word) return {};
  return found->second.messages;
}

Messages BroadcastDrafts::Drop(Actor actor) {
  const std::lock_guard lock(mutex_);
  const auto draft = drafts_.extract(actor);
  return draft ? std::move(draft.mapped().messages) : Messages();
}

void BroadcastDrafts::SetPrompt(Actor actor, std::int64_t message) {
  const std::lock_guard lock(mutex_);
  prompts_[actor] = message;
}

bool BroadcastDrafts::ReplacePrompt(Actor actor, std::int64_t old, std::int64_t message) {
  const std::lock_guard lock(mutex_);
  const auto prompt = prompts_.find(actor);
  if (prompt == prompts_.end() || prompt->second != old) return false;
  prompt->second = message;
  return true;
}

std::int64_t BroadcastDrafts::TakePrompt(Actor actor) {
  const std::lock_guard lock(mutex_);
  const auto prompt = prompts_.extract(actor);
  return prompt ? prompt.mapped() : 0;
}

void BroadcastDrafts::Stop() {
  tasks_.Stop();
  const std::lock_guard lock(mutex_);
  drafts_.clear();
  prompts_.clear();
}

}  // namespace notify::telegram
