/*
 * Checks how logins are kept in signed cookies, with no browser involved. A test changes the
 * session on a request, and after() runs Step to turn that into cookies and builds the request a
 * browser would send next. Reading that request shows what survived. The clock is the fixture's
 * `now`, in milliseconds, so a session ages when a test adds to it.
 */
#include "web/sessions.h"

#include <gmock/gmock.h>

namespace {

using namespace std::chrono_literals;

class SessionsTest : public testing::Test {
 protected:
  // What a browser keeps of the answer, for its next request.
  web::Request after(web::Request request) {
    const web::Response response = sessions.Step(request, [](web::Request&) { return web::Response{}; });
    web::Request next{.OverTls = request.OverTls, .BasePath = request.BasePath};
    // Each header is taken for a cookie, which holds because the handler adds none. A cookie with
    // Max-Age=0 is recorded but not sent back. The others return as name and value only, behind a
    // foreign "lang=de" that the reader has to skip.
    for (const web::Header& header : response.Headers) {
      cookies.push_back(header.Value);
      if (!header.Value.contains("Max-Age=0"))
        next.Headers.push_back({"Cookie", "lang=de; " + header.Value.substr(0, header.Value.find(';'))});
    }
    return next;
  }

  UnixMs now = 1'000'000;
  web::Sessions sessions{"secret", 60min, [this] { return now; }};
  std::vector<std::string> cookies;
};

TEST_F(SessionsTest, ASessionLivesInItsCookieUntilItIsTooOld) {
  web::Request request{.OverTls = true, .BasePath = "/a/"};
  const std::string token = sessions.EnsureCsrfToken(request);
  EXPECT_EQ(sessions.EnsureCsrfToken(request), token);
  const web::Session session{.UserId = 5, .LoginEpoch = 2, .CsrfToken = token};
  sessions.Write(request, session);
  web::Request next = after(request);
  // The first cookie is the session, the second the one that keeps the browser known.
  ASSERT_EQ(cookies.size(), 2u);
  EXPECT_TRUE(cookies[0].ends_with("; Path=/a/; Max-Age=3600; HttpOnly; SameSite=Lax; Secure")) << cookies[0];
  EXPECT_EQ(sessions.Read(next), session);

  // Without this, Read could answer from the login held by the request instead of judging the
  // cookie again.
  next.Login.reset();
  now += 3'599'000;
  EXPECT_EQ(sessions.Read(next), session);
  next.Login.reset();
  // Now exactly 3,600 seconds have passed: the limit itself is already too old, one second less
  // was not.
  now += 1'000;
  EXPECT_EQ(sessions.Read(next), web::Session());
}

TEST_F(SessionsTest, ABrowserStaysKnownAfterTheLogout) {
  web::Request request{.BasePath = "/a/"};
  sessions.EnsureCsrfToken(request);
  EXPECT_EQ(sessions.LatestLogin(after(request)), web::Session());
  const web::Session login{.UserId = 5, .LoginEpoch = 2, .CsrfToken = "token"};
  sessions.Write(request, login);
  web::Request next = after(request);
  // Two hours are beyond the 60 minutes of a session, but not beyond what LatestLogin accepts.
  now += 2 * 3'600'000;
  EXPECT_EQ(sessions.LatestLogin(next), login);
  EXPECT_EQ(sessions.Read(next), web::Session()) << "it has been too long";
  cookies.clear();
  sessions.Clear(next);
  after(next);
  // Logging out must not touch the cookie of the known browser, not even to expire it.
  EXPECT_THAT(cookies, testing::Each(testing::Not(testing::HasSubstr("_known="))));
  // One flipped bit at the end of the known browser's cookie must be enough to void it.
  next.Headers.back().Value.back() ^= 1;
  EXPECT_EQ(sessions.LatestLogin(next), web::Session());
}

TEST_F(SessionsTest, TheCookieOfAKnownBrowserLogsNobodyIn) {
  web::Request request;
  sessions.Write(request, {.UserId = 5, .CsrfToken = "token"});
  const web::Request next = after(request);
  const std::string& known = next.Headers.at(1).Value;
  const std::string value = known.substr(known.rfind('=') + 1);
  const std::string name = next.Headers[0].Value.substr(0, next.Headers[0].Value.rfind('='));
  // The value is genuine, but was issued for the other cookie. It is tried under the session's
  // name both bare and with the prefix in front, and neither may count as a login.
  for (const char* mark : {"", "known.browser."}) {
    web::Request sly{.Headers = {{"Cookie", name + "=" + mark + value}}};
    EXPECT_FALSE(sessions.HasLogin(sly));
    EXPECT_EQ(sessions.Read(sly), web::Session());
  }
}

TEST_F(SessionsTest, PanelsAtOneAddressDontLogEachOtherOut) {
  const auto nameOf = [](const web::Sessions& panel, bool overTls) {
    web::Request request{.OverTls = overTls};
    panel.Write(request, {.UserId = 5});
    const web::Response answer = panel.Step(request, [](web::Request&) { return web::Response{}; });
    const std::string& cookie = answer.Headers.at(0).Value;
    return cookie.substr(0, cookie.find('='));
  };
  // Browsers don't keep cookies apart by port, so panels on one host would overwrite each other's
  // under a shared name. The name therefore differs with the secret, yet stays the same for one
  // panel.
  const web::Sessions other("another secret", 60min, [] { return UnixMs(0); });
  EXPECT_NE(nameOf(sessions, false), nameOf(other, false));
  EXPECT_EQ(nameOf(sessions, false), nameOf(sessions, false));
  // Browsers accept a name with this prefix only on a Secure cookie, so it is used over TLS alone.
  EXPECT_EQ(nameOf(sessions, true), "__Secure-" + nameOf(sessions, false));
}

TEST_F(SessionsTest, AChangedCookieIsNoSession) {
  web::Request request;
  sessions.Write(request, {.UserId = 5});
  const web::Request signedOne = after(request);
  const std::string& cookie = signedOne.Headers[0].Value;
  // The search starts at 5, past the "=" of "lang=", and so finds the one before the session's
  // value. From there each character is changed in turn, the last included, each time in a fresh
  // copy.
  for (std::size_t i = cookie.find('=', std::string("lang=").size()) + 1; i < cookie.size(); ++i) {
    web::Request changed = signedOne;
    changed.Headers[0].Value[i] ^= 1;
    EXPECT_EQ(sessions.Read(changed), web::Session()) << i;
  }
}

TEST_F(SessionsTest, ClearingExpiresTheCookieEverywhere) {
  web::Request request{.BasePath = "/a/"};
  sessions.Clear(request);
  EXPECT_TRUE(after(request).Headers.empty());
  // A cookie is tied to its path, so one at "/" would outlive the removal of the one at "/a/".
  ASSERT_EQ(cookies.size(), 2u);
  EXPECT_TRUE(cookies[0].ends_with("=; Path=/a/; Max-Age=0; HttpOnly; SameSite=Lax")) << cookies[0];
  EXPECT_TRUE(cookies[1].ends_with("=; Path=/; Max-Age=0; HttpOnly; SameSite=Lax")) << cookies[1];
}

}  // namespace
