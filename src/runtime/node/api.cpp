#include "runtime/node/api.h"

#include "base/encoding/compression.h"
#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "runtime/node/headers.h"
#include "runtime/node/presentable.h"
#include "runtime/runtime.h"

namespace runtime {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 10s;  // without progress
constexpr auto longestCall = 10min;  // a node that sends a byte now and then mustn't occupy a thread for ever

// The inbounds of a node with 50,000 clients take up to 50 MB. Taking them over takes several times as much.
constexpr std::size_t longestAnswer = 64 << 20;

// What is left of a long body after this machine has handed it to its line, and the node's work on it.
constexpr std::size_t bytesInASecond = 64 << 10;

constexpr std::size_t longestComplaint = 8 << 10;  // what is read of an answer that is no success
constexpr std::size_t worthPacking = 1 << 10;

// What every answer of the API looks like, beside the "obj" of a success.
struct Envelope {
  bool Success = false;
  std::string Msg;
  std::optional<::Fault> Fault;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Envelope::Success>("success"),
        Key<&Envelope::Msg>("msg"),
        Nested<&Envelope::Fault>("fault"),
    };
    return fields;
  }
};

// Returns "null" if there is no such member.
std::string_view memberOf(const std::vector<RawMember>& answer, std::string_view key) {
  const auto found = std::ranges::find_if(
      answer, [&](const RawMember& member) { return EqualIgnoringCase(member.Key, key); });
  return found == answer.end() ? "null" : found->Value;
}

// Cuts the value out where it lies, as the answer may be a hundred megabytes long.
Result<RawJson> cutOut(std::string& answer, std::string_view value) {
  if (value == "null") return RawJson();
  if (value.starts_with('"')) return RawJson{std::string(TRY(ParseJson(value)).get_string())};
  const auto begin = static_cast<std::size_t>(value.data() - answer.data());
  answer.resize(begin + value.size());
  answer.erase(0, begin);
  return RawJson{std::move(answer)};
}

std::string formEncoded(std::string_view text) {
  std::string encoded;
  for (;;) {
    const std::size_t blank = text.find(' ');
    encoded += UrlEncode(text.substr(0, blank));
    if (blank == text.npos) return encoded;
    encoded += '+';
    text.remove_prefix(blank + 1);
  }
}

// Older panels refuse longer bodies without a word.
constexpr std::size_t oldLongestBody = 8 << 20;

// Returns what the API of a panel complains of, or the beginning of any other answer.
std::string messageIn(std::string_view answer) {
  const auto envelope = FromJson<Envelope>(answer.substr(0, longestComplaint));
  return Trim(
      Presentable(envelope && !envelope->Msg.empty() ? envelope->Msg : answer.substr(0, longestComplaint)));
}

std::string complaintOf(const net::Response& answer, const NodeBody& body) {
  const std::string text = messageIn(answer.Body);
  if (answer.Status == 400 && text.empty() && body.Text.size() > oldLongestBody)
    return fmt::format("HTTP 400: the node's panel is too old for {} MiB at once; update it",
                       body.Text.size() >> 20);
  return fmt::format("HTTP {}{}", answer.Status, text.empty() ? "" : ": " + Presentable(Quoted(text)));
}

tl::unexpected<Error> refusal(std::string text, const ErrorKind* kind, std::optional<Fault> fault) {
  Error error{std::move(text), {&NodeRefused}};
  if (kind) error.Kinds.push_back(kind);
  if (fault)
    for (std::string* word : {&fault->Field, &fault->Rule, &fault->Param}) *word = Presentable(*word);
  return fault ? FailAt(*std::move(fault), std::move(error)) : tl::unexpected(std::move(error));
}

Result<NodeJson> objectIn(NodeAnswer answer, const std::string& call, const NodeBody& body) {
  if (answer.Status == 410 && !body.Key.empty()) return NodeJson();  // it was done already
  if (answer.Status != 200)
    return refusal(fmt::format("{}: {}", call, complaintOf(answer, body)),
                   answer.Status == 404   ? &NodeLacksRoute
                   : answer.Status == 409 ? &ChangedOnNode
                                          : nullptr,
                   FaultOfToken(answer.Status));
  const JsonAllowance allowance(MostBesideAnswer(answer.Body.size()));
  const auto members = TRY(Wrap(SplitJsonObject(answer.Body), "decode envelope"));
  if (memberOf(members, "success") == "true") {
    RawJson object = TRY(Wrap(cutOut(answer.Body, memberOf(members, "obj")), "decode answer"));
    return NodeJson{std::move(object), std::move(answer.Room)};
  }
  auto envelope = TRY(Wrap(FromJson<Envelope>(answer.Body), "decode envelope"));
  const bool isMissing = LowerAscii(envelope.Msg).contains("not found");
  return refusal("remote: " + Presentable(envelope.Msg), isMissing ? &MissingOnNode : nullptr,
                 std::move(envelope.Fault));
}

}  // namespace

std::optional<Fault> FaultOfToken(int status) {
  if (status == 401) return Fault{"apiToken", "unknown"};
  if (status == 403) return Fault{"apiToken", "scope"};
  return std::nullopt;
}

NodeBody JsonBody(const json::value& value) { return {CompactJson(value), "application/json"}; }

NodeBody JsonBody(RawJson value) { return {std::move(value.Text), "application/json"}; }

NodeBody FormBody(const NodeForm& form) {
  std::string text;
  for (const auto& [name, value] : form) {
    if (!text.empty()) text += '&';
    text += formEncoded(name) + '=' + formEncoded(value);
  }
  return {std::move(text), "application/x-www-form-urlencoded"};
}

Result<NodeJson> NodeApi::Get(const Context& context, const std::string& path) {
  return call(context, "GET", path, {});
}

Result<NodeJson> NodeApi::Post(const Context& context, const std::string& path, const NodeBody& body) {
  return call(context, "POST", path, body);
}

Result<NodeJson> NodeApi::call(const Context& context, const std::string& method, const std::string& path,
                               const NodeBody& body) {
  return objectIn(TRY(send(context, path, requestOf(method, body))), method + " " + path, body);
}

Result<NodeJson> NodeApi::GetChanging(const Context& context, const std::string& path,
                                      const std::string& masterGuid) {
  const auto base = latest_.Get();
  NodeAnswer answer = TRY(send(context, path, requestForChanges(masterGuid, base.get())));
  if (const auto digest = answer.GetHeader("X-kor-Delta"); !digest.empty()) {
    if (!base || digest != base->Digest()) return Fail("GET {}: a difference from an unknown answer", path);
    answer.Room.reset();  // that of the difference
    answer.Room = TRY(RoomForAnswer(context, KeptText::SizeAfter(answer.Body)));
    answer.Body = TRY(base->Apply(answer.Body, longestAnswer));
  }
  if (supportsDeltas_ && answer.Status == 200) latest_.Set(std::make_shared<const KeptText>(answer.Body));
  return objectIn(std::move(answer), "GET " + path, {});
}

Result<void> NodeApi::LookAt(const Context& context, const std::string& path, const std::string& masterGuid) {
  net::Request request = requestForChanges(masterGuid, latest_.Get().get());
  request.BodyLimit = longestComplaint;
  request.LongBody = net::Request::IsCut;
  const NodeAnswer answer = TRY(send(context, path, std::move(request)));
  if (answer.Status != 200) return Fail("GET {}: {}", path, complaintOf(answer, {}));
  return {};
}

net::Request NodeApi::requestForChanges(const std::string& masterGuid, const KeptText* base) const {
  net::Request request = requestOf("GET", {});
  request.Headers.push_back({"X-kor-Base", base ? base->Digest() : "none"});
  if (!masterGuid.empty()) request.Headers.push_back({MasterHeader, masterGuid});
  return request;
}

Result<NodeAnswer> NodeApi::send(const Context& context, const std::string& path, net::Request request) {
  TRY(Errand::Check());
  if (Node.ApiToken.empty() && Node.TlsVerifyMode != "mtls") return Fail("node has no API token configured");
  const std::string call = request.Method + " " + path;
  auto answer = transport_.Send(context, Node, path, std::move(request));
  isSilent_ = !answer && !answer.error().Is(net::TooLarge) && !answer.error().Is(UnreadAnswer);
  if (!answer && answer.error().Is(net::TooLarge))
    return FailAs(net::TooLarge, "{}: remote response exceeds size limit (cap {} bytes)", call,
                  longestAnswer);
  if (!answer) return Wrap(answer.error(), "{}", call);
  noteCapabilities(*answer);
  return answer;
}

net::Request NodeApi::requestOf(const std::string& method, const NodeBody& body) const {
  net::Request request{.Method = method,
                       .Headers = {{"X-kor-Master-Push", "1"}},
                       .Body = body.Text,
                       .Time = longestCall,
                       .BodyLimit = longestAnswer};
  if (!body.ContentType.empty()) {
    request.Headers.push_back({"Content-Type", body.ContentType});
    request.Headers.push_back({"X-Config-Sha256", Sha256Hex(body.Text)});
  }
  if (!body.State.empty()) request.Headers.push_back({StateHeader, body.State});
  if (!body.Key.empty()) request.Headers.push_back({"Idempotency-Key", body.Key});
  if (!body.Marks.empty()) request.Headers.push_back({MarkHeader, body.Marks});
  if (supportsZstd_ && body.Text.size() >= worthPacking && body.Text.size() <= LongestPackedBody) {
    request.Headers.push_back({"Content-Encoding", "zstd"});
    request.Body = Compress(body.Text);
  }
  request.StallTime = patience + std::chrono::seconds(request.Body.size() / bytesInASecond);
  return request;
}

// A node that has once taken zstd keeps taking it, whatever answers in its place for a while.
void NodeApi::noteCapabilities(const net::Response& answer) {
  const auto words = Split(answer.GetHeader("X-kor-Node-Caps"), ',');
  const auto has = [&](const char* word) { return std::ranges::find(words, word) != words.end(); };
  if (has("zstd")) supportsZstd_ = true;
  if (has("delta")) supportsDeltas_ = true;
  supportsAmneziaWGKernel_ = has("awg-kernel");
  hasAnswered_ = true;
  if (const auto id = answer.GetHeader("X-kor-Data-Id"); !id.empty()) dataId_.Set(Presentable(id));
  if (const auto mark = answer.GetHeader(MarkHeader); !mark.empty())
    mark_.Set(mark == NoMark ? "" : Presentable(mark));
}

}  // namespace runtime
