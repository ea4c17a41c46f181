/*
 * Tests the steps that wrap a request handler: security headers, proxy trust, the domain check and
 * compression. A step can change the request before the handler sees it, answer in its place, or
 * change the response afterwards. The tests put one step around a small handler and look at
 * whichever side that step affects. Most go through a table of cases.
 */
#include "web/steps.h"

#include <gtest/gtest.h>

#include "base/encoding/compression.h"

namespace {

// Returns the first header whose name matches exactly, case included. A missing header and an
// empty one both give "".
std::string header(const web::Response& response, std::string_view name) {
  for (const web::Header& header : response.Headers)
    if (header.Name == name) return header.Value;
  return {};
}

TEST(StepsTest, EveryAnswerHasANonceOfItsOwn) {
  std::string seen;
  const web::Handler handler = web::Around({web::SecurityHeaders(true)}, [&](web::Request& request) {
    seen = request.Nonce;
    return web::Response{};
  });
  web::Request request{.OverTls = true};
  const web::Response first = handler(request);
  EXPECT_EQ(seen.size(), 22u);
  EXPECT_TRUE(header(first, "Content-Security-Policy").contains("script-src 'self' 'nonce-" + seen + "';"));
  EXPECT_EQ(header(first, "Strict-Transport-Security"), "max-age=31536000");
  // The same request goes through again, still carrying its first nonce, which must be replaced
  // and not reused. Browsers heed Strict-Transport-Security only over TLS, so the plain answer
  // goes without it.
  request.OverTls = false;
  const web::Response second = handler(request);
  EXPECT_NE(header(first, "Content-Security-Policy"), header(second, "Content-Security-Policy"));
  EXPECT_EQ(header(second, "Strict-Transport-Security"), "");
}

TEST(StepsTest, ATrustedProxyTellsOfTls) {
  const struct {
    const char* peer;
    const char* scheme;
    bool overTls;
  } cases[] = {
      {"10.0.0.1", "https", true}, {"10.0.0.1", "HTTPS, http", true}, {"10.0.0.1", "http", false},
      {"10.0.0.1", "", false},     {"10.0.0.2", "https", false},
  };
  for (const auto& [peer, scheme, overTls] : cases) {
    web::Request request{.Headers = {{"X-Forwarded-Proto", scheme}}, .RemoteAddress = peer};
    // The check sits in the handler because the step shows its effect in the request, not in the
    // answer.
    const auto see = [&, expected = overTls](web::Request& seen) {
      EXPECT_EQ(seen.OverTls, expected) << seen.RemoteAddress << " " << seen.Headers[0].Value;
      return web::Response{};
    };
    web::Around({web::TrustProxies("10.0.0.1")}, see)(request);
  }
}

TEST(StepsTest, OnlyThePanelsDomainPasses) {
  // An empty domain lets any host in. A port is ignored, but the colons inside "[::1]" must not be
  // taken for one. The setting counts as written or trimmed and in lower case, while the host is
  // not folded: "Panel.Example" admits "Panel.Example:1", yet "panel.example" refuses
  // "Panel.example".
  const struct {
    const char* domain;
    const char* host;
    int status;
  } cases[] = {
      {"", "anything", 200},
      {"panel.example", "panel.example", 200},
      {"panel.example", "panel.example:2053", 200},
      {" Panel.Example ", "panel.example", 200},
      {"Panel.Example", "Panel.Example:1", 200},
      {"panel.example", "Panel.example", 403},
      {"panel.example", "other.example", 403},
      {"panel.example", "also.example:443", 200},
      {"panel.example", "", 403},
      {"[::1]", "[::1]:443", 200},
      {"[::1]", "[::1]", 200},
  };
  for (const auto& [domain, host, status] : cases) {
    web::Request request{.Headers = {{"Host", host}}};
    // The second domain stands beside the first in each case, which is why "also.example:443"
    // passes.
    const auto answer = web::Around({web::CheckDomain({domain, "also.example"})},
                                    [](web::Request&) { return web::Response{}; })(request);
    EXPECT_EQ(answer.Status, status) << domain << " " << host;
  }
}

TEST(StepsTest, LongTextsArePackedForWhoTakesThem) {
  const std::string text(5000, 'a');
  // Packing needs a client that takes gzip, a long body, a text type and no attachment. In
  // "gzip;q=0, *" the explicit refusal outweighs the star.
  const struct {
    const char* accepted;
    web::Response answer;
    bool packed;
  } cases[] = {
      {"br, gzip;q=0.5", {.Body = text}, true},
      {"gzip", {.ContentType = "text/html; charset=utf-8", .Body = text}, true},
      {"gzip", {.Body = "short"}, false},
      {"gzip;q=0, *", {.Body = text}, false},
      {"", {.Body = text}, false},
      {"gzip", {.ContentType = "image/png", .Body = text}, false},
      {"gzip", {.Body = text, .Headers = {{"Content-Disposition", "attachment"}}}, false},
  };
  for (const auto& [accepted, answer, packed] : cases) {
    web::Request request{.Headers = {{"Accept-Encoding", accepted}}};
    // The handler returns a copy, so `answer` keeps the plain body to compare with.
    const web::Response given = web::CompressAnswers(request, [&](web::Request&) { return answer; });
    EXPECT_EQ(header(given, "Content-Encoding"), packed ? "gzip" : "") << accepted << answer.ContentType;
    // A packed body must unpack to the original, and one left alone must be unchanged.
    EXPECT_EQ(packed ? GzipDecompress(given.Body).value() : given.Body, answer.Body) << accepted;
  }
}

}  // namespace
