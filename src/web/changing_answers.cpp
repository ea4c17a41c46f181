#include "web/changing_answers.h"

namespace web {
namespace {

constexpr std::size_t mostKept = 4;  // one for each caller, and for answers that got lost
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
  const auto kept = kept_.Lock();
  const auto found = std::ranges::find(*kept, digest, &KeptText::Digest);
  return found == kept->end() ? nullptr : *found;
}

void ChangingAnswers::keep(std::string_view body) {
  auto latest = std::make_shared<const KeptText>(body);
  const auto kept = kept_.Lock();
  std::erase_if(*kept, [&](const auto& other) { return other->Digest() == latest->Digest(); });
  kept->push_front(std::move(latest));
  if (kept->size() > mostKept) kept->pop_back();
}

}  // namespace web
