// Who is logged in, kept in a signed cookie. The server stores nothing.
#pragma once

#include <optional>

#include "base/time.h"
#include "web/http.h"

namespace web {

struct Session {
  std::int64_t UserId = 0;  // 0: nobody
  std::int64_t LoginEpoch = 0;
  std::string CsrfToken;
};

struct CookieScope {
  std::string BasePath = "/";
  bool Secure = false;
};

class Sessions {
 public:
  Sessions(std::string secret, std::chrono::seconds maxAge, Clock clock)
      : secret_(std::move(secret)), maxAge_(maxAge), clock_(std::move(clock)) {}

  // An empty session when the cookie is missing, changed or too old.
  Session Read(const Request& request) const;
  void Write(Response& response, const Session& session, const CookieScope& scope) const;
  void Clear(Response& response, const CookieScope& scope) const;

 private:
  std::string secret_;
  std::chrono::seconds maxAge_;
  Clock clock_;
};

}  // namespace web
