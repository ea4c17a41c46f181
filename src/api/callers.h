// Who calls: a logged-in browser, an API token, or a node panel with its certificate.
#pragma once

#include "api/route.h"
#include "model/user.h"

namespace api {

struct Caller {
  Scope Rights = Admin;
  bool BySession = false;  // must show the session's CSRF token
};

// Nobody for strangers.
std::optional<Caller> Authenticate(const Services& panel, web::Request& request);

bool MayCall(const Caller& caller, const Route& route, std::string_view method);

// The user of the session, or the first user for callers with a token or certificate, who may be missing.
std::optional<User> GetLoginUser(const Services& panel, web::Request& request);

// The session ends as soon as the stored user's login epoch is another one than that of the given record.
void SetLoginUser(const Services& panel, web::Request& request, const User& user);

}  // namespace api
