// Who calls: a logged-in browser, an API token, or a node panel with its certificate.
#pragma once

#include "api/frame/route.h"
#include "model/panel/users.h"

namespace api {

// What the caller may do: everything for a logged-in user. Nothing comes for strangers.
std::optional<Scope> Authenticate(const Services& panel, web::Request& request);

bool MayCall(Scope caller, const Route& route, std::string_view method);

// The user of the session, or the first user for callers with a token or certificate, who may be missing.
std::optional<User> GetLoginUser(const Services& panel, web::Request& request);

// The session ends as soon as the stored user's login epoch is another one than that of the given record.
void SetLoginUser(const Services& panel, web::Request& request, const User& user);

// Whether a request that may change something lacks the token of the session in whose name it comes. Where
// the body may be long only the header counts.
enum class CsrfToken { InHeaderOrForm, InHeader };
bool IsForged(const Services& panel, web::Request& request, CsrfToken place = CsrfToken::InHeaderOrForm);

// The address behind a request, "unknown" when there is none.
std::string GetRemoteIp(const Services& panel, const web::Request& request);

// Whether what a proxy wrote into the headers may be believed.
bool IsTrustedForwardedRequest(const Services& panel, const web::Request& request);

// The name under which the caller reached the panel, without a port.
std::string GetRequestHost(const Services& panel, const web::Request& request);

bool IsAjax(const web::Request& request);

}  // namespace api
