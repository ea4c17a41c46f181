#include "net/http_client.h"

#include <boost/beast/http/status.hpp>
#include <fmt/format.h>

#include "base/text/text.h"
#include "base/threads/guarded.h"
#include "net/http_connection.h"

namespace net {
namespace {

constexpr std::chrono::seconds keepTime(60);
constexpr std::size_t mostKept = 512;
constexpr std::ptrdiff_t mostKeptAlike = 8;

bool isRedirect(int status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

void dropHeaders(Request& request, std::initializer_list<std::string_view> names) {
  std::erase_if(request.Headers, [&](const Header& header) {
    return std::ranges::any_of(names, [&](auto name) { return EqualIgnoringCase(header.Name, name); });
  });
}

// Changes the request into the one that the redirect asks for.
void redirect(Request& request, int status, const HttpUrl& from, const HttpUrl& to) {
  if (status < 307 && request.Method != "GET" && request.Method != "HEAD") {
    request.Method = "GET";
    request.Body.clear();
    request.Form.clear();
    dropHeaders(request, {"Content-Type", "Content-Encoding"});
  }
  if (from.Scheme == "https" && to.Scheme != "https") dropHeaders(request, {"Authorization", "Cookie"});
  if (!EqualIgnoringCase(from.Host, to.Host)) {
    dropHeaders(request, {"Authorization", "Cookie", "Host"});
    request.Address.clear();
    request.AllowPrivate = false;
  }
  request.Url = to.Text;
}

}  // namespace

std::string_view Response::GetHeader(std::string_view name) const {
  for (const Header& header : Headers)
    if (EqualIgnoringCase(header.Name, name)) return header.Value;
  return {};
}

class HttpClient::Pool {
 public:
  Result<std::unique_ptr<HttpConnection>> Take(HttpRoute route) {
    CloseIdle(keepTime);
    const auto idle = idle_.Lock();
    const auto found = std::find_if(idle->rbegin(), idle->rend(),
                                    [&](const auto& connection) { return connection->Route == route; });
    if (found == idle->rend()) return HttpConnection::New(std::move(route));
    auto connection = std::move(*found);
    idle->erase(std::next(found).base());
    return connection;
  }

  void GiveBack(std::unique_ptr<HttpConnection> connection) {
    connection->LastUse = std::chrono::steady_clock::now();
    std::unique_ptr<HttpConnection> surplus;  // closed without the lock
    const auto idle = idle_.Lock();
    const auto alike =
        std::ranges::count_if(*idle, [&](const auto& other) { return other->Route == connection->Route; });
    if (alike >= mostKeptAlike) return;
    idle->push_back(std::move(connection));
    if (idle->size() <= mostKept) return;
    surplus = std::move(idle->front());
    idle->erase(idle->begin());
  }

  void CloseIdle(std::chrono::seconds age) {
    std::vector<std::unique_ptr<HttpConnection>> closed;
    const auto idle = idle_.Lock();
    const auto deadline = std::chrono::steady_clock::now() - age;
    const auto young =
        std::ranges::find_if(*idle, [&](const auto& connection) { return connection->LastUse > deadline; });
    closed.assign(std::make_move_iterator(idle->begin()), std::make_move_iterator(young));
    idle->erase(idle->begin(), young);
  }

 private:
  Guarded<std::vector<std::unique_ptr<HttpConnection>>> idle_;  // by last use
};

HttpClient::HttpClient() : pool_(std::make_unique<Pool>()) {}
HttpClient::~HttpClient() = default;

void HttpClient::CloseIdle(std::chrono::seconds age) const { pool_->CloseIdle(age); }

Result<Response> HttpClient::Send(const Context& context, Request request) const {
  const Context life = request.Time.count() ? context.WithTimeout(request.Time) : context;
  HttpUrl url = TRY(HttpUrl::Parse(request.Url));
  if (!url.IsHttp()) return Fail("unsupported protocol scheme {:?}", url.Scheme);
  for (int sent = 1;; ++sent) {
    auto connection = TRY(pool_->Take(
        {url.Scheme, url.Host, url.Port, request.Proxy, request.Address, request.AllowPrivate, request.Tls}));
    Result<Response> answer = connection->Exchange(life, request, url);
    pool_->GiveBack(std::move(connection));
    if (!answer || !request.Redirects || !isRedirect(answer->Status)) return answer;

    const std::string location(answer->GetHeader("Location"));
    if (location.empty()) return answer;
    const HttpUrl next = TRY(HttpUrl::Parse(location, url.Text));
    if (sent >= request.Redirects) return Fail("stopped after {} redirects", request.Redirects);
    if (!next.IsHttp()) return answer;
    if (request.CheckRedirect) TRY(request.CheckRedirect(next.Text));
    redirect(request, answer->Status, url, next);
    url = next;
  }
}

std::string DescribeStatus(int status) {
  namespace http = boost::beast::http;
  const http::status known = http::int_to_status(static_cast<unsigned>(status));
  if (known == http::status::unknown) return std::to_string(status);
  return fmt::format("{} {}", status, std::string_view(http::obsolete_reason(known)));
}

}  // namespace net
