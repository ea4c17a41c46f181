#include "web/changing_answers.h"

namespace web {
namespace {

constexpr std::size_t mostKept = 4;  // one for each master, and for answers that got lost
constexpr std::size_t worthKeeping = 4 << 10;

}  // namespace

Response ChangingAnswers::Shortened(const Request& request, Response response) {
  const std::string_view digest = request.GetHeader("X-kor-Base");
  if (digest.empty() || response.Body.size() < worthKeeping) return response;
  const auto base = find(digest);
  std::string delta = base ? base->DeltaTo(response.Body) : "";
  keep(response.Body);
  if (!base) return response;
  response.Body = std::move(delta);
  response.ContentType = "application/octet-stream";
  response.Headers.push_back({"X-kor-Delta", base->Digest()});
  return response;
}

std::shared_ptr<const KeptText> ChangingAnswers::find(std::string_view digest) const {
  const LockGuard lock(mutex_);
  const auto found = std::ranges::find(kept_, digest, &KeptText::Digest);
  return found == kept_.end() ? nullptr : *found;
}

void ChangingAnswers::keep(std::string_view body) {
  auto kept = std::make_shared<const KeptText>(body);
  const LockGuard lock(mutex_);
  std::erase_if(kept_, [&](const auto& other) { return other->Digest() == kept->Digest(); });
  kept_.push_front(std::move(kept));
  if (kept_.size() > mostKept) kept_.pop_back();
}

}  // namespace web
