// Login sessions, kept in a signed cookie. The server stores nothing.
//
// Browsers send a cookie to all ports of an address, so its name differs from panel to panel. It also differs
// with and without TLS, since a browser lets no plain answer replace a cookie that came over TLS.
//
// A handler reads and changes the session of its request; the middleware Step then sends the new cookie. A
// login also leaves a cookie that tells for a year who has logged in with this browser.
#pragma once

#include <chrono>

#include "base/time/time.h"
#include "web/http.h"

namespace web {

class Sessions {
 public:
  // The secret must not be empty.
  Sessions(std::string secret, std::chrono::seconds maxAge, Clock clock);

  // Returns an empty session if the cookie is missing, tampered with or expired.
  const Session& Read(Request& request) const;

  // Whether the cookie says that a user is logged in. The user may have been logged out since.
  bool HasLogin(const Request& request) const;

  // Returns the latest login with this browser, whether or not it has ended since. Its token is that of no
  // other login. The session is empty if nobody has logged in within the last year.
  Session LatestLogin(const Request& request) const;

  void Write(Request& request, Session session) const;
  void Clear(Request& request) const { Write(request, {}); }

  // Returns the session's CSRF token, and generates one if it has none.
  std::string EnsureCsrfToken(Request& request) const;

  // The middleware that sets or clears the cookie. It must wrap every handler that changes a session, and
  // this object must outlive the wrapped handler. Of several steps around a handler the innermost does it.
  Response Step(Request& request, const Handler& next) const;

 private:
  std::string cookieName(const Request& request) const;
  std::string knownName(const Request& request) const;
  std::string sign(std::string_view payload) const;
  Session parse(std::string_view cookie, std::string_view mark, std::chrono::seconds maxAge) const;

  std::string secret_;
  std::chrono::seconds maxAge_;
  Clock clock_;
  std::string name_;
};

}  // namespace web
