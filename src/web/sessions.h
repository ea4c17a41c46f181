// Who is logged in, kept in a signed cookie. The server stores nothing.
//
// A handler reads and changes the session of its request; the step around it sends the changed cookie.
#pragma once

#include <chrono>

#include "base/time.h"
#include "web/http.h"

namespace web {

class Sessions {
 public:
  // The secret must not be empty.
  Sessions(std::string secret, std::chrono::seconds maxAge, Clock clock)
      : secret_(std::move(secret)), maxAge_(maxAge), clock_(std::move(clock)) {}

  // An empty session when the cookie is missing, changed or too old.
  const Session& Read(Request& request) const;
  void Write(Request& request, Session session) const;
  void Clear(Request& request) const { Write(request, {}); }

  // The session's CSRF token, drawn at the first call.
  std::string EnsureCsrfToken(Request& request) const;

  // Goes around every handler that changes sessions. Must outlive it.
  Response Step(Request& request, const Handler& next) const;

 private:
  std::string sign(std::string_view payload) const;
  Session parse(std::string_view cookie) const;

  std::string secret_;
  std::chrono::seconds maxAge_;
  Clock clock_;
};

}  // namespace web
