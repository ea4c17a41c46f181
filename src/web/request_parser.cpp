/*
 * Turns the bytes of a connection into requests, at whatever points the input is split. Feed hands
 * them to Beast's parser, which calls back into Parser during that call to collect the head, the
 * body and some flags. HasHead and Done tell how far it has come, and the Take methods move the
 * results out. One Parser serves one request, so StartAnew must come before the bytes of the next.
 */
#include "web/request_parser.h"

#include <cassert>

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/error.hpp>

#include "base/text/text.h"

namespace web {
namespace {

namespace http = boost::beast::http;
using ErrorCode = boost::beast::error_code;
using Text = boost::beast::string_view;

// As much as other servers take. Strangers may open thousands of connections, and begin a head on each.
constexpr std::uint32_t longestHead = 16 << 10;  // also limits chunk headers and trailers
constexpr std::size_t mostHeaders = 100;

}  // namespace

// The callbacks run within put(). An error set in one of them ends the parsing, and Feed reports
// it.
class RequestParser::Parser final : public http::basic_parser<true> {
 public:
  Parser() {
    header_limit(longestHead);
    // Bodies of any length pass. The caller can take the body between calls of Feed, so it needn't
    // pile up here.
    body_limit(boost::none);
    // Lets one put() go on from the head into the body, instead of stopping after the head.
    eager(true);
  }

  Request request;
  std::string body;
  bool isHttp10 = false;
  bool expectsContinue = false;
  std::size_t headSize = 0;

 private:
  // A target that starts with a slash stays as it is, even with "://" in its query. Otherwise the
  // search for the path starts 3 characters on, behind the slashes of the scheme.
  void on_request_impl(http::verb, Text method, Text target, int version, ErrorCode&) override {
    isHttp10 = version == 10;
    request.Method = method;
    request.Target = target;
    // Proxies send an absolute URL as the target.
    if (const auto scheme = request.Target.find("://"); !target.starts_with('/') && scheme != target.npos)
      request.Target.erase(0, request.Target.find('/', scheme + 3));
  }
  void on_field_impl(http::field field, Text name, Text value, ErrorCode& error) override {
    if (is_header_done()) return;  // proxies pass trailers on unchecked, so they are ignored
    // Accepts no list of codings, not even one that ends in "chunked", so there is just one way to
    // find the end of the body.
    if (field == http::field::transfer_encoding && !EqualIgnoringCase(value, "chunked"))
      error = http::error::bad_transfer_encoding;
    // Tested before adding, so the 100th header passes and the 101st fails.
    if (request.Headers.size() == mostHeaders) error = http::error::header_limit;
    if (field == http::field::host) ++hosts_;
    if (field == http::field::expect) expectsContinue = EqualIgnoringCase(value, "100-continue");
    request.Headers.push_back({std::string(name), std::string(value)});
  }
  // A proxy might take another host for the request's than this server does.
  void on_header_impl(ErrorCode& error) override {
    // HTTP/1.0 allows a request without a host, but two are refused there as well.
    if (hosts_ > 1 || (hosts_ == 0 && !isHttp10)) error = http::error::bad_field;
  }
  std::size_t on_body_impl(Text piece, ErrorCode&) override {
    body.append(piece);
    return piece.size();
  }
  // Only the content of chunks arrives here, so a chunked body looks like any other to the caller.
  std::size_t on_chunk_body_impl(std::uint64_t, Text piece, ErrorCode& error) override {
    return on_body_impl(piece, error);
  }

  void on_response_impl(int, Text, int, ErrorCode&) override {}
  void on_body_init_impl(const boost::optional<std::uint64_t>&, ErrorCode&) override {}
  void on_chunk_header_impl(std::uint64_t, Text, ErrorCode&) override {}
  void on_finish_impl(ErrorCode&) override {}

  int hosts_ = 0;
};

RequestParser::RequestParser() : parser_(std::make_unique<Parser>()) {}
RequestParser::~RequestParser() = default;

Result<std::size_t> RequestParser::Feed(std::string_view bytes) {
  ErrorCode error;
  const std::size_t used = parser_->put(boost::asio::const_buffer(bytes.data(), bytes.size()), error);
  // need_more only says that the input ends within something unfinished. The caller keeps the
  // unused bytes and passes them again.
  if (error && error != http::error::need_more) return Fail("{}", error.message());
  if (!HasHead()) parser_->headSize += used;
  // Unused bytes count only if the parser wants more. Without that they may belong to the next
  // request, which can be of any size.
  const std::size_t unfinished = error ? bytes.size() - used : 0;
  // Unparsed bytes count too, or a single endless line would escape the limit. 10000 parsed and
  // 7000 unfinished bytes make 17000, above 16384. After the head, only the unfinished rest
  // counts, such as a long chunk header.
  if ((HasHead() ? 0 : parser_->headSize) + unfinished > longestHead) return Fail("header limit exceeded");
  return used;
}

std::size_t RequestParser::HeadSize() const { return parser_->headSize; }
bool RequestParser::HasHead() const { return parser_->is_header_done(); }
bool RequestParser::Done() const { return parser_->is_done(); }
// Moves the request out, so call it once per request. The body and the flags stay available.
Request RequestParser::TakeRequest() {
  assert(HasHead());
  return std::move(parser_->request);
}
std::string RequestParser::TakeBody() { return std::exchange(parser_->body, {}); }
bool RequestParser::KeepsAlive() const { return parser_->keep_alive(); }
bool RequestParser::IsHttp10() const { return parser_->isHttp10; }
bool RequestParser::TakeExpectation() { return std::exchange(parser_->expectsContinue, false); }
// Discards a body that wasn't taken, along with all flags and counts.
void RequestParser::StartAnew() { parser_ = std::make_unique<Parser>(); }

}  // namespace web
