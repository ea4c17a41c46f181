/*
 * Works out who is calling, from a client certificate, a bearer token or the session, and what he
 * may do. Authenticate sets request.ByToken, which GetLoginUser and IsForged read, so it has to
 * run before them. Scopes are bits that are matched against those of a route. A database failure
 * stays an error on its way through Authenticate, so that an outage isn't taken for a stranger.
 */
#include "api/frame/callers.h"

#include "base/encoding/hash.h"
#include "base/logging/stranger_log.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "db/record.h"
#include "web/client_address.h"
#include "web/sessions.h"
#include "wiring/access.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr std::string_view bearer = "Bearer ";

constexpr NamedScope scopes[] = {
    {"admin", Admin}, {"monitor", Monitor}, {"node-sync", NodeSync}, {"node-admin", NodeAdmin}};

// A token whose scope name is not in the table yields nullopt and so counts as no token.
std::optional<Scope> scopeNamed(std::string_view name) {
  const auto found = std::ranges::find(scopes, name, &NamedScope::Name);
  return found == std::end(scopes) ? std::nullopt : std::optional(found->Scope);
}

// Returns the bits of the scopes whose routes a caller may use.
unsigned scopesOpenTo(Scope caller) {
  switch (caller) {
    case Admin: return ~0u;
    case Monitor: return Monitor;
    case NodeSync: return NodeSync;
    // A node-admin caller may also use the routes for node-sync, but not the other way round.
    case NodeAdmin: return NodeAdmin | NodeSync;
  }
  return 0;
}

Result<std::optional<Scope>> scopeOfToken(const Services& panel, const web::Request& request) {
  const std::string_view header = request.GetHeader("Authorization");
  // The prefix is matched with its case and its blank. Without it the database isn't asked at all.
  if (!header.starts_with(bearer)) return std::nullopt;
  const auto token = TRY(panel.Access.ApiTokens.MatchToken(std::string(header.substr(bearer.size()))));
  return token ? scopeNamed(token->Scope) : std::nullopt;
}

// Turns "not found" into nullopt and keeps other errors, so that callers can tell a missing user
// from a database that fails.
Result<std::optional<User>> orNone(Result<User> user) {
  if (user) return *std::move(user);
  if (user.error().Is(db::NotFound)) return std::nullopt;
  return tl::unexpected(std::move(user).error());
}

bool onlyReads(std::string_view method) {
  return method == "GET" || method == "HEAD" || method == "TRACE" || method == "OPTIONS";
}

std::string formToken(web::Request& request) {
  if (!request.GetHeader("Content-Type").starts_with("application/x-www-form-urlencoded")) return {};
  // Reading fills request.Body. A body that can't be read counts as one without a token, which
  // IsForged then refuses.
  if (!request.ReadBody()) return {};
  for (auto& [name, value] : web::ParseForm(request.Body))
    if (name == "_csrf") return std::move(value);
  return {};
}

}  // namespace

Result<std::optional<Scope>> Authenticate(const Services& panel, web::Request& request) {
  const auto token = TRY(scopeOfToken(panel, request));
  // Must be set before GetLoginUser is called below: there it is false, which makes that function
  // look at the session and not return the first user.
  request.ByToken = request.VerifiedClient || token;
  // A certificate alone gives NodeSync. A node-admin token beside it raises that to NodeAdmin;
  // with an admin token the caller still gets NodeSync.
  if (request.VerifiedClient) return token == NodeAdmin ? NodeAdmin : NodeSync;
  if (token) return token;
  return TRY(GetLoginUser(panel, request)) ? std::optional(Admin) : std::nullopt;
}

web::Response DatabaseIsAway(std::string_view reason) {
  logger::Warning("a caller can't be served now: {}", reason);
  return {.Status = 503, .Body = R"({"msg":"the database does not answer","success":false})"};
}

Result<changes::Sender> SenderOf(const Services& panel, web::Request& request) {
  const auto caller = TRY(Authenticate(panel, request));
  const bool isMaster = caller == NodeSync || caller == NodeAdmin;
  return isMaster || !request.GetHeader("X-kor-Master-Push").empty() ? changes::Sender::Master
                                                                     : changes::Sender::Panel;
}

std::span<const NamedScope> AllScopes() { return scopes; }

bool MayCall(Scope caller, const Route& route, std::string_view method) {
  if (caller == Admin) return true;
  if (!(route.Scopes & scopesOpenTo(caller))) return false;
  // Monitor may only read, whatever method the route has. The node scopes must use exactly the
  // route's own method.
  return caller == Monitor ? method == "GET" || method == "HEAD" : method == route.Method;
}

Result<std::optional<User>> GetLoginUser(const Services& panel, web::Request& request) {
  if (request.ByToken) return orNone(panel.Access.Users.GetFirstUser());
  const web::Session& session = panel.Sessions.Read(request);
  if (session.UserId == 0) return std::nullopt;
  // A database error returns here, before the session is cleared, so an outage logs nobody out.
  auto user = TRY(orNone(panel.Access.Users.GetUser(session.UserId)));
  if (user && user->LoginEpoch == session.LoginEpoch) return user;
  logger::WarnAboutStranger("session of user {} has ended", session.UserId);
  panel.Sessions.Clear(request);
  return std::nullopt;
}

void SetLoginUser(const Services& panel, web::Request& request, const User& user) {
  panel.Sessions.Write(request, {.UserId = user.Id, .LoginEpoch = user.LoginEpoch});
  // IsForged refuses a session that has no token, so one must exist from the login on.
  panel.Sessions.EnsureCsrfToken(request);
}

bool IsForged(const Services& panel, web::Request& request, CsrfToken place) {
  if (request.ByToken || onlyReads(request.Method)) return false;
  const std::string wanted = panel.Sessions.Read(request).CsrfToken;
  std::string shown(request.GetHeader("X-CSRF-Token"));
  // The body is read only if the header is empty and the route allows it.
  if (shown.empty() && place == CsrfToken::InHeaderOrForm) shown = formToken(request);
  // The test for an empty token matters: without it, a session without a token and a request
  // without one would compare as equal.
  if (!wanted.empty() && EqualInConstantTime(shown, wanted)) return false;
  logger::WarnAboutStranger("CSRF validation failed, request rejected: method={} path={} IP={}",
                            request.Method, request.Path(), GetRemoteIp(panel, request));
  return true;
}

std::string TrustedProxies(const Services& panel) {
  const auto list = panel.Storage.Settings.Get<&AllSetting::TrustedProxyCIDRs>();
  // A blank setting also gives the default, which is taken from a newly made AllSetting.
  return list && !Trim(*list).empty() ? *list : AllSetting().TrustedProxyCIDRs;
}

std::string GetRemoteIp(const Services& panel, const web::Request& request) {
  return web::ClientAddress(request, TrustedProxies(panel));
}

std::string GetRequestHost(const Services& panel, const web::Request& request) {
  std::string host(request.GetHeader("Host"));
  // Anybody can send X-Forwarded-Host, so it counts only if a trusted proxy is the direct peer. Of
  // "a, b" the first name, "a", is taken.
  if (web::IsTrustedProxy(request.RemoteAddress, TrustedProxies(panel)))
    if (std::string forwarded = Trim(Split(std::string(request.GetHeader("X-Forwarded-Host")), ',').front());
        !forwarded.empty())
      host = std::move(forwarded);
  const auto parts = SplitHostPort(host);
  return parts ? std::string(parts->Host) : host;
}

bool IsAjax(const web::Request& request) { return request.GetHeader("X-Requested-With") == "XMLHttpRequest"; }

}  // namespace api
