#include "api/frame/packed_body.h"

#include <semaphore>

#include "base/encoding/compression.h"
#include "base/encoding/hash.h"
#include "base/text/text.h"

namespace api {
namespace {

// The other panel quotes the reason to its operator.
web::Response refusal(int status, const Error& reason) {
  return {.Status = status, .ContentType = "text/plain; charset=utf-8", .Body = reason.Text};
}

// Few long bodies are unpacked and handled at a time, as each takes several times its length. The panels of a
// process share its memory, and so the places.
class LongBodyPlace {
 public:
  LongBodyPlace() = default;
  LongBodyPlace(const LongBodyPlace&) = delete;
  ~LongBodyPlace() {
    if (isTaken_) places.release();
  }

  // Returns false if none becomes free for a while.
  bool Take() { return isTaken_ = places.try_acquire_for(std::chrono::seconds(5)); }

 private:
  static inline std::counting_semaphore<> places{2};
  bool isTaken_ = false;
};

// Returns the answer to refuse the request with, or nullopt if its body is unpacked.
std::optional<web::Response> unpackFrame(web::Request& request, LongBodyPlace& place) {
  constexpr std::size_t shortBody = 1 << 20;
  const std::size_t longest = request.LongestBody;
  request.LongestBody = longest / 4;
  if (const auto read = request.ReadBody(); !read) return refusal(400, read.error());
  auto body = Decompress(request.Body, shortBody);
  if (!body && body.error().Is(Overlong)) {
    if (!place.Take()) return refusal(503, {"too many long requests at once"});
    body = Decompress(request.Body, longest);
  }
  if (!body) return refusal(400, body.error());
  request.Body = *std::move(body);
  request.LongestBody = longest;
  std::erase_if(request.Headers, [](const web::Header& header) {
    return EqualIgnoringCase(header.Name, "Content-Encoding") ||
           EqualIgnoringCase(header.Name, "Content-Length");
  });
  return {};
}

// Returns the answer to refuse the request with, or nullopt to accept it.
std::optional<web::Response> unpack(web::Request& request, LongBodyPlace& place) {
  const std::string encoding = Trim(request.GetHeader("Content-Encoding"));
  const std::string digest = Trim(request.GetHeader("X-Config-Sha256"));
  if (digest.empty() && encoding != "zstd") return {};
  if (!encoding.empty() && encoding != "zstd") return web::Bare(415);
  if (encoding == "zstd") {
    if (auto refused = unpackFrame(request, place)) return refused;
  } else if (const auto read = request.ReadBody(); !read) {
    return refusal(400, read.error());
  }
  if (digest.empty() || EqualInConstantTime(digest, Sha256Hex(request.Body))) return {};
  return refusal(400, {"the request was changed on its way"});
}

}  // namespace

web::Response UnpackBody(web::Request& request, const web::Handler& next) {
  LongBodyPlace place;
  std::optional<web::Response> refused = unpack(request, place);
  web::Response response = refused ? *std::move(refused) : next(request);
  response.Headers.push_back({"X-kor-Node-Caps", "zstd,awg-kernel,delta"});
  return response;
}

}  // namespace api
