#include "runtime/node/api.h"

#include "base/compression.h"
#include "base/encoding.h"
#include "base/errand.h"
#include "base/hash.h"
#include "base/text.h"
#include "runtime/runtime.h"

namespace runtime {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 10s;
constexpr std::size_t longestAnswer = 64 << 20;
constexpr std::size_t longestComplaint = 8 << 10;  // what is quoted of an answer that is no success
constexpr std::size_t worthPacking = 1 << 10;

// What every answer of the API looks like.
struct Envelope {
  bool Success = false;
  std::string Msg;
  RawJson Obj;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Envelope::Success>("success"),
        Key<&Envelope::Msg>("msg"),
        Key<&Envelope::Obj>("obj"),
    };
    return fields;
  }
};

std::string formEncoded(const std::string& text) {
  std::string encoded = UrlEncode(text);
  for (std::size_t at = encoded.find("%20"); at != encoded.npos; at = encoded.find("%20", at))
    encoded.replace(at, 3, "+");
  return encoded;
}

std::string complaintOf(const net::Response& answer) {
  const std::string text = Trim(std::string_view(answer.Body).substr(0, longestComplaint));
  return fmt::format("HTTP {}{}", answer.Status, text.empty() ? "" : ": " + Quoted(text));
}

tl::unexpected<Error> refusal(std::string text, const ErrorKind* kind) {
  Error error{std::move(text), {&NodeRefused}};
  if (kind) error.Kinds.push_back(kind);
  return tl::unexpected(std::move(error));
}

}  // namespace

NodeBody JsonBody(const json::value& value) { return {CompactJson(value), "application/json"}; }

NodeBody JsonBody(RawJson value) { return {std::move(value.Text), "application/json"}; }

NodeBody FormBody(const std::map<std::string, std::string>& form) {
  std::string text;
  for (const auto& [name, value] : form) {
    if (!text.empty()) text += '&';
    text += formEncoded(name) + '=' + formEncoded(value);
  }
  return {std::move(text), "application/x-www-form-urlencoded"};
}

Result<RawJson> NodeApi::Get(const Context& context, const std::string& path) {
  return call(context, "GET", path, {});
}

Result<RawJson> NodeApi::Post(const Context& context, const std::string& path, const NodeBody& body) {
  return call(context, "POST", path, body);
}

Result<RawJson> NodeApi::call(const Context& context, const std::string& method, const std::string& path,
                              const NodeBody& body) {
  TRY(Errand::Check());
  if (Node.ApiToken.empty() && Node.TlsVerifyMode != "mtls") return Fail("node has no API token configured");
  const auto answer = transport_.Send(context, Node, path, requestOf(method, body));
  if (!answer && answer.error().Is(net::TooLarge))
    return FailAs(net::TooLarge, "{} {}: remote response exceeds size limit (cap {} bytes)", method, path,
                  longestAnswer);
  if (!answer) return Wrap(answer.error(), "{} {}", method, path);
  noteCapabilities(*answer);
  if (answer->Status != 200)
    return refusal(fmt::format("{} {}: {}", method, path, complaintOf(*answer)),
                   answer->Status == 404 ? &NodeLacksRoute : nullptr);
  auto envelope = FromJson<Envelope>(answer->Body);
  if (!envelope) return Wrap(envelope.error(), "decode envelope");
  if (envelope->Success) return std::move(envelope->Obj);
  const bool isMissing = LowerAscii(envelope->Msg).contains("not found");
  return refusal("remote: " + envelope->Msg, isMissing ? &MissingOnNode : nullptr);
}

net::Request NodeApi::requestOf(const std::string& method, const NodeBody& body) const {
  net::Request request{.Method = method,
                       .Headers = {{"X-kor-Master-Push", "1"}},
                       .Body = body.Text,
                       .Time = patience,
                       .BodyLimit = longestAnswer};
  if (body.ContentType.empty()) return request;
  request.Headers.push_back({"Content-Type", body.ContentType});
  request.Headers.push_back({"X-Config-Sha256", Sha256Hex(body.Text)});
  if (!supportsZstd_ || body.Text.size() < worthPacking) return request;
  request.Headers.push_back({"Content-Encoding", "zstd"});
  request.Body = Compress(body.Text);
  return request;
}

// A node that has once taken zstd keeps taking it, whatever answers in its place for a while.
void NodeApi::noteCapabilities(const net::Response& answer) {
  const auto words = Split(answer.GetHeader("X-kor-Node-Caps"), ',');
  const auto has = [&](const char* word) { return std::ranges::find(words, word) != words.end(); };
  if (has("zstd")) supportsZstd_ = true;
  supportsAmneziaWGKernel_ = has("awg-kernel");
  hasAnswered_ = true;
  const std::lock_guard lock(mutex_);
  if (const auto id = answer.GetHeader("X-kor-Data-Id"); !id.empty()) dataId_ = id;
}

}  // namespace runtime
