/*
 * Finds out who sends a request, what they may call and which user they act as. Authenticate tries
 * a client certificate, then a bearer token, then the session, and must run before GetLoginUser is
 * asked, which relies on the ByToken that it sets. Sessions hold a user's id and login epoch, and
 * both must match the stored user.
 */
#include "api/callers.h"

#include "base/logger.h"
#include "db/database.h"
#include "db/record.h"
#include "store/api_tokens.h"
#include "web/sessions.h"

namespace api {
namespace {

constexpr std::string_view bearer = "Bearer ";

std::optional<Scope> scopeNamed(std::string_view name) {
  if (name == "admin") return Admin;
  if (name == "monitor") return Monitor;
  if (name == "node-sync") return NodeSync;
  if (name == "node-admin") return NodeAdmin;
  return {};
}

std::optional<Scope> scopeOfToken(const Services& panel, const web::Request& request) {
  const std::string_view header = request.GetHeader("Authorization");
  if (!header.starts_with(bearer) || header.size() == bearer.size()) return {};
  const auto token = panel.ApiTokens.MatchToken(std::string(header.substr(bearer.size())));
  // A failed lookup is logged and then treated like an unknown token, so the session may still
  // decide.
  if (!token) logger::Warning("API token: {}", token.error().Text);
  if (!token || !*token) return {};
  return scopeNamed((*token)->Scope);
}

}  // namespace

std::optional<Caller> Authenticate(const Services& panel, web::Request& request) {
  const auto tokenScope = scopeOfToken(panel, request);
  request.ByToken = request.VerifiedClient || tokenScope;
  // With a certificate, a token can only raise the rights to NodeAdmin; any other scope, even
  // Admin, leaves NodeSync.
  if (request.VerifiedClient) return Caller{.Rights = tokenScope == NodeAdmin ? NodeAdmin : NodeSync};
  if (tokenScope) return Caller{.Rights = *tokenScope};
  if (GetLoginUser(panel, request)) return Caller{.BySession = true};
  return {};
}

bool MayCall(const Caller& caller, const Route& route, std::string_view method) {
  if (caller.Rights == Admin) return true;
  // HEAD passes for monitors, too, while node callers below must use the route's own method.
  if (caller.Rights == Monitor) return route.Scopes & Monitor && (method == "GET" || method == "HEAD");
  // NodeAdmin includes NodeSync, so it opens routes marked with either.
  const unsigned scopes = caller.Rights == NodeAdmin ? NodeAdmin | NodeSync : NodeSync;
  return route.Scopes & scopes && method == route.Method;
}

std::optional<User> GetLoginUser(const Services& panel, web::Request& request) {
  if (request.ByToken) {
    auto user = db::First<User>(panel.Database, "ORDER BY id");
    return user ? std::optional(*std::move(user)) : std::nullopt;
  }
  const web::Session& session = panel.Sessions.Read(request);
  if (session.UserId == 0) return {};
  auto user = db::First<User>(panel.Database, "WHERE id = ?", session.UserId);
  if (user && user->LoginEpoch == session.LoginEpoch) return *std::move(user);
  // Only a missing user or another epoch ends the session. Any other database error refuses this
  // request but keeps the login for the next one.
  if (!user && !user.error().Is(db::NotFound)) {
    logger::Warning("session user {}: {}", session.UserId, user.error().Text);
    return {};
  }
  logger::Warning("session of user {} has ended", session.UserId);
  panel.Sessions.Clear(request);
  return {};
}

void SetLoginUser(const Services& panel, web::Request& request, const User& user) {
  // The session is read first, so that its other values survive the login.
  web::Session session = panel.Sessions.Read(request);
  session.UserId = user.Id;
  session.LoginEpoch = user.LoginEpoch;
  panel.Sessions.Write(request, session);
}

}  // namespace api
