// Authentication and authorization. A caller is a logged-in browser, an API token, or a master with a client
// certificate.
#pragma once

#include "api/frame/route.h"
#include "changes/sender.h"
#include "model/panel/users.h"

namespace api {

// Returns the caller's scope, which is Admin for a logged-in user, or nullopt for a stranger. Fails if the
// caller shows a session or a token that the database can't check now. Sets request.ByToken.
Result<std::optional<Scope>> Authenticate(const Services& panel, web::Request& request);

// The response to somebody whom the database can't check now. Logs the reason.
web::Response DatabaseIsAway(std::string_view reason);

// Returns whether the caller is a master that manages this panel as its node.
Result<changes::Sender> SenderOf(const Services& panel, web::Request& request);

struct NamedScope {
  std::string_view Name;  // as tokens have it, "node-sync"
  api::Scope Scope;
};
std::span<const NamedScope> AllScopes();

// Returns whether this scope may call the route with this HTTP method.
bool MayCall(Scope caller, const Route& route, std::string_view method);

// Returns the session's user, or the first user if request.ByToken is set; nullopt if there is none. Fails if
// the database can't tell. Clears a session whose user was deleted or has a new login epoch.
Result<std::optional<User>> GetLoginUser(const Services& panel, web::Request& request);

// Logs the session in, with a new CSRF token. The session ends once the stored login epoch differs from that
// of `user`, as after a new password.
void SetLoginUser(const Services& panel, web::Request& request, const User& user);

// Where the CSRF token is looked for. InHeader leaves the body unread, for uploads.
enum class CsrfToken { InHeaderOrForm, InHeader };

// Returns true, and logs it, if a request that may change something lacks its session's CSRF token. Requests
// with an API token or a certificate are exempt.
bool IsForged(const Services& panel, web::Request& request, CsrfToken place = CsrfToken::InHeaderOrForm);

// Returns the setting, or its default while it can't be read.
std::string TrustedProxies(const Services& panel);

// Returns the caller's IP address, taking trusted proxies into account, or "unknown".
std::string GetRemoteIp(const Services& panel, const web::Request& request);

// Returns the host name under which the caller reached the panel, without a port.
std::string GetRequestHost(const Services& panel, const web::Request& request);

bool IsAjax(const web::Request& request);

}  // namespace api
