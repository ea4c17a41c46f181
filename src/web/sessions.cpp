/*
 * Turns a session into a signed cookie and back. Read parses the cookie once and keeps the result
 * in the request; Write changes only that copy and marks it as changed. After the handler has
 * returned, Step sees the mark and sends the cookies. Their value is
 * "time.user.epoch.token.signature", with the time in seconds.
 */
#include "web/sessions.h"

#include <cassert>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/random.h"
#include "base/text/text.h"

namespace web {
namespace {

// Stand before what is signed. With its dots, no cookie of a known browser passes as a session.
constexpr std::string_view sessionMark;
// Goes into the signature but not into the cookie. A value copied from one cookie to the other
// therefore fails the check in parse.
constexpr std::string_view knownMark = "known.browser.";
constexpr std::chrono::seconds knownFor = std::chrono::years(1);

std::string attributes(const Request& request, std::string_view path, std::int64_t maxAge) {
  return fmt::format("; Path={}; Max-Age={}; HttpOnly; SameSite=Lax{}", path, maxAge,
                     request.OverTls ? "; Secure" : "");
}

}  // namespace

// `name_` is computed with sign, which reads `secret_`, so `secret_` must stay declared before it.
// Another secret gives another cookie name.
Sessions::Sessions(std::string secret, std::chrono::seconds maxAge, Clock clock)
    : secret_(std::move(secret)),
      maxAge_(maxAge),
      clock_(std::move(clock)),
      name_("tolvi_session_" + sign("name").substr(0, 8)) {
  assert(!secret_.empty());  // anybody could sign a cookie
}

const Session& Sessions::Read(Request& request) const {
  if (!request.Login) request.Login = parse(request.Cookie(cookieName(request)), sessionMark, maxAge_);
  return *request.Login;
}

// The request is const, so the parsed session isn't kept, unlike in Read.
bool Sessions::HasLogin(const Request& request) const {
  if (request.Login) return request.Login->UserId != 0;
  return parse(request.Cookie(cookieName(request)), sessionMark, maxAge_).UserId != 0;
}

Session Sessions::LatestLogin(const Request& request) const {
  return parse(request.Cookie(knownName(request)), knownMark, knownFor);
}

void Sessions::Write(Request& request, Session session) const {
  request.Login = std::move(session);
  request.LoginChanged = true;
}

std::string Sessions::EnsureCsrfToken(Request& request) const {
  // A copy, since Write replaces the session that Read refers to.
  Session session = Read(request);
  if (session.CsrfToken.empty()) {
    session.CsrfToken = Base64Encode(RandomBytes(32), Base64::UrlUnpadded);
    Write(request, session);
  }
  return session.CsrfToken;
}

Response Sessions::Step(Request& request, const Handler& next) const {
  Response response = next(request);
  // Taking the mark back keeps an outer Step from setting the cookies a second time.
  if (!std::exchange(request.LoginChanged, false)) return response;
  const Session& session = *request.Login;
  const auto add = [&](std::string_view name, std::string_view value, std::string_view path,
                       std::int64_t maxAge) {
    response.Headers.push_back(
        {"Set-Cookie", fmt::format("{}={}{}", name, value, attributes(request, path, maxAge))});
  };
  // An empty session means logged out. One with only a CSRF token still gets its cookie, but not
  // the one of a known browser.
  if (session != Session()) {
    // User 7 with epoch 2 and token "abc" gives "1700000000.7.2.abc". The time is that of this
    // write, so each change of the session extends it.
    const std::string payload =
        fmt::format("{}.{}.{}.{}", clock_() / 1000, session.UserId, session.LoginEpoch, session.CsrfToken);
    add(cookieName(request), payload + "." + sign(payload), request.BasePath, maxAge_.count());
    if (session.UserId != 0)
      add(knownName(request), payload + "." + sign(std::string(knownMark) + payload), request.BasePath,
          knownFor.count());
    return response;
  }
  // A Max-Age of 0 makes the browser delete the cookie. The one of the known browser stays, for
  // LatestLogin.
  add(cookieName(request), "", request.BasePath, 0);
  // To a browser, a cookie with path "/" is a separate one that is sent here as well, so it needs
  // its own deletion.
  if (request.BasePath != "/") add(cookieName(request), "", "/", 0);
  return response;
}

// Browsers accept the "__Secure-" prefix only together with the Secure attribute, which attributes
// adds under the same condition.
std::string Sessions::cookieName(const Request& request) const {
  return request.OverTls ? "__Secure-" + name_ : name_;
}

std::string Sessions::knownName(const Request& request) const { return cookieName(request) + "_known"; }

// The URL alphabet has no dot, so the last dot of a cookie is the one before the signature.
std::string Sessions::sign(std::string_view payload) const {
  return Base64Encode(HmacSha256(secret_, payload), Base64::UrlUnpadded);
}

Session Sessions::parse(std::string_view cookie, std::string_view mark, std::chrono::seconds maxAge) const {
  const auto dot = cookie.rfind('.');
  if (dot == cookie.npos) return {};
  const std::string payload(cookie.substr(0, dot));
  // The signature is compared before the payload is taken apart.
  if (!EqualInConstantTime(sign(std::string(mark) + payload), cookie.substr(dot + 1))) return {};
  const std::vector<std::string> parts = Split(payload, '.');
  if (parts.size() != 4) return {};
  const auto number = [&](int part) { return std::strtoll(parts[part].c_str(), nullptr, 10); };
  const std::int64_t age = clock_() / 1000 - number(0);
  // The browser's Max-Age binds only the browser, so the age is checked here too. With a limit of
  // 3600, a cookie 3599 seconds old passes and one of 3600 doesn't.
  if (age >= maxAge.count()) return {};
  return {.UserId = number(1), .LoginEpoch = number(2), .CsrfToken = parts[3]};
}

}  // namespace web
