// What a node can answer to its master: any text, many times longer than what it sends, whole or as the
// difference from the answer before.
#include <cstdlib>

#include "base/encoding/compression.h"
#include "runtime/node/remote.h"
#include "script.h"

namespace {

// Bounds a repeated piece in unpack and is also the limit that Send gives to Unpacked.
constexpr std::size_t longest = 64 << 10;
constexpr std::size_t mostBeside = 16 << 10;  // so that short answers reach the limits, too

// As compression does: "\1", a length and a number of doublings repeat what came before.
std::string unpack(Script script) {
  // The bytes "ab", 1, 2, 3 give 18 characters: the last 2, "ab", are doubled three times to 16
  // and appended to "ab".
  std::string text;
  while (!script.IsOver()) {
    const auto byte = static_cast<char>(script.Byte());
    if (byte != '\1') {
      text += byte;
      continue;
    }
    // A length beyond the text takes all of it. With no text yet the piece is empty, stays so
    // through the doublings, and adds nothing.
    std::string piece = text.substr(text.size() - std::min<std::size_t>(script.Byte(), text.size()));
    // Doubling stops at half of the limit, so a piece never exceeds it, even when the byte asks
    // for 255 doublings.
    for (int doublings = script.Byte(); doublings && piece.size() < longest / 2; --doublings) piece += piece;
    if (text.size() + piece.size() <= longest) text += piece;
  }
  return text;
}

// Global because Send has no parameter for it. It is set anew for each input, before the first
// request.
struct FuzzedNode {
  int Status = 200;
  bool IsPacking = false;
  std::string Text;
} node;

void check(const Error& error) {
  if (error.Text.size() > 5000) std::abort();  // it is stored, logged and shown
}

}  // namespace

class net::HttpClient::Pool {};
net::HttpClient::HttpClient() = default;
net::HttpClient::~HttpClient() = default;

std::string_view net::Response::GetHeader(std::string_view name) const {
  const auto found = std::ranges::find(Headers, name, &Header::Name);
  return found == Headers.end() ? std::string_view() : found->Value;
}

Result<runtime::NodeAnswer> runtime::NodeTransport::Send(const Context& context, const Node&,
                                                         std::string_view, net::Request request) const {
  net::Response answer{
      .Status = node.Status, .Headers = {{"X-kor-Node-Caps", "delta,zstd"}}, .Body = node.Text};
  const auto base = std::ranges::find(request.Headers, "X-kor-Base", &net::Header::Name);
  // The text stays the same during a run, so the difference is taken from that text to itself, and
  // the base's name is echoed.
  if (base != request.Headers.end() && base->Value != "none") {
    answer.Headers.push_back({"X-kor-Delta", base->Value});
    answer.Body = KeptText(node.Text).DeltaTo(node.Text);
  }
  // A packing node with status 500 announces gzip over a plain body, so that Unpacked meets this
  // mismatch, too.
  if (node.IsPacking) answer.Headers.push_back({"Content-Encoding", "gzip"});
  if (node.IsPacking && node.Status == 200) answer.Body = GzipCompress(answer.Body, Effort::Quick);
  return Unpacked(context, std::move(answer), longest);
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
  Script script({bytes, size});
  const auto kind = script.Byte();
  // Kind 8 gives a 500 that is called packed, 9 a packed 200, and 1 a plain 200.
  node.Status = kind % 8 ? 200 : 500;
  node.IsPacking = kind & 8;
  node.Text = unpack(script);

  const JsonAllowance allowance(mostBeside);
  const net::HttpClient http;
  const Codec codec;
  const runtime::NodeTransport transport(
      {.Http = http, .Codec = codec, .ClientCertificate = {}, .ProxyUrl = {}});
  runtime::Remote remote({.Name = "far", .ApiToken = "token"}, transport);
  // A refused answer is a normal outcome here; just the length of its error is checked. Calls that
  // need more arguments than a context are written out.
  const auto ask = [&](auto question) {
    if (const auto answer = (remote.*question)(Context()); !answer) check(answer.error());
  };
  ask(&runtime::Remote::ListInbounds);
  if (const auto report = remote.FetchTrafficSnapshot(Context(), "master"); !report) check(report.error());
  ask(&runtime::Remote::ListInboundOptions);
  ask(&runtime::Remote::FetchHostGroups);
  ask(&runtime::Remote::FetchAllClientIps);
  ask(&runtime::Remote::FetchClientIpsByGuid);
  ask(&runtime::Remote::GetDescendants);
  ask(&runtime::Remote::GetWebCertFiles);
  if (const auto pushed = remote.PushNew(Context(), {.Tag = "web"}, "web"); !pushed) check(pushed.error());
  return 0;
}
