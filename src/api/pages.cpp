/*
 * Registers the page, icon and token routes on the router, together with a fallback that serves
 * assets and pages known only to the front end. Requests for a page or the token pass through a
 * login check, which picks the answer, a redirect, a 401 or a notice that the database is away.
 * Both HTML pages are built the same way: a stored shell is filled with the base path and with
 * tags made for this one request. The handlers keep no state of their own.
 */
#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/mount.h"
#include "base/encoding/encoding.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "web/base_path.h"
#include "web/http.h"
#include "web/languages.h"
#include "web/sessions.h"
#include "web/shell.h"
#include "wiring/storage.h"

namespace api {
namespace {

using web::Request;
using web::Response;

// Only the value is escaped, so the variable must be a plain identifier: "TOLVI_DB_TYPE" and
// "sqlite" give window.TOLVI_DB_TYPE="sqlite"; with the semicolon, so that results can be joined.
std::string assign(std::string_view variable, std::string_view value) {
  return fmt::format("window.{}=\"{}\";", variable, web::EscapeJavaScript(value));
}

std::string tagsFor(const Services& panel, Request& request, const User* user) {
  std::string script = assign("TOLVI_BASE_PATH", request.BasePath);
  // Without a user the script holds the base path alone, so the login page doesn't reveal the
  // version, database type or a name.
  if (user)
    script += assign("TOLVI_CUR_VER", GetPanelVersion()) +
              assign("TOLVI_DB_TYPE", panel.Storage.Database.IsPostgres() ? "postgres" : "sqlite") +
              assign("TOLVI_USER", user->Username);
  // The script above needs the raw path with JavaScript escaping, the attributes below need HTML
  // escaping. File names are appended directly, so the path must end in a slash.
  const std::string base = EscapeHtml(request.BasePath);
  const std::string token = EscapeHtml(panel.Sessions.EnsureCsrfToken(request));
  return fmt::format(R"(<script data-cfasync="false" nonce="{}">{}</script>)", request.Nonce, script) +
         fmt::format(R"(<meta name="csrf-token" content="{}">)", token) +
         fmt::format(R"(<meta name="base-path" content="{}">)", base) +
         fmt::format(R"(<link rel="manifest" href="{}manifest.webmanifest">)", base) +
         fmt::format(R"(<script data-cfasync="false" defer src="{}pwa-register.js"></script>)", base);
}

// That of the panel is for a logged-in user, that of the login for nobody.
Response sendShell(const Services& panel, const PageSources& sources, Request& request,
                   const User* user = nullptr) {
  const std::string name = user ? "index.html" : "login.html";
  const auto file = sources.FrontEnd.find(name);
  if (file == sources.FrontEnd.end())
    return {.Status = 500,
            .ContentType = "text/plain; charset=utf-8",
            .Body = fmt::format("missing embedded page: {}", name)};
  const std::string tags = tagsFor(panel, request, user);
  Response response{.ContentType = "text/html; charset=utf-8",
                    .Body = web::FillShell(file->second.Bytes, request.BasePath, tags)};
  // The page contains this request's nonce and CSRF token, which a cached copy would bring back
  // out of date.
  KeepUncached(response);
  // From milliseconds to the seconds that HttpDate takes: 1767225600000 becomes 1767225600.
  response.Headers.push_back({"Last-Modified", web::HttpDate(sources.ProcessStart / 1000)});
  return response;
}

// In words for people, and as JSON for programs. Browsers ask again until the wanted page comes.
Response sayDatabaseIsAway(const Services& panel, const Request& request, const Error& reason) {
  Response away = DatabaseIsAway(reason.Text);
  KeepUncached(away);
  away.Headers.push_back({"Refresh", "5"});
  if (!LowerAscii(request.GetHeader("Accept")).contains("text/html")) return away;
  const std::string_view language = panel.Languages.Of(request);
  away.ContentType = "text/html; charset=utf-8";
  away.Body = fmt::format(
      R"(<!doctype html><html lang="{}" dir="auto"><meta name="viewport" content="width=device-width">)"
      R"(<title>{}</title><body style="max-width:30em;margin:20vh auto;padding:1em;font-family:sans-serif">)"
      R"(<h1>{}</h1><p>{}</p>)",
      language, panel.Languages.Html(language, "databaseAway"),
      panel.Languages.Html(language, "databaseAway"), panel.Languages.Html(language, "databaseAwayHint"));
  return away;
}

// Calls `answer` for a logged-in user. Others are redirected to the login page, or get 401 for an AJAX
// request.
template <class Answer>
Response forUser(const Services& panel, Request& request, Answer answer) {
  // Two levels: an error means that the lookup failed, an empty value that nobody is logged in.
  // Only the second may lead to the login page.
  const auto user = GetLoginUser(panel, request);
  if (!user) return sayDatabaseIsAway(panel, request, user.error());
  if (*user) return answer(**user);
  if (!IsAjax(request)) return web::Redirect(request.BasePath);
  Response response = Envelope(false, Translate(panel, request, "pages.login.loginAgain"));
  response.Status = 401;
  return response;
}

// Passes the requested page to the login page, which goes there after the login.
void rememberPage(const Request& request, Response& redirect) {
  if (web::PathBelow(request.BasePath, request.Path()) == "panel/") return;
  // The target includes the query, and encoding it keeps a ";" from ending the cookie's value
  // early. The cookie lasts a minute and is readable by scripts.
  redirect.Headers.push_back({"Set-Cookie", fmt::format("wanted={}; Path={}; Max-Age=60; SameSite=Lax",
                                                        UrlEncode(request.Target), request.BasePath)});
}

Response sendPanel(const Services& panel, const PageSources& sources, Request& request) {
  Response response =
      forUser(panel, request, [&](const User& user) { return sendShell(panel, sources, request, &user); });
  // The status is how the redirect to the login is told from a page, a 401 or an error. If
  // web::Redirect used another one, the wanted page would be forgotten.
  if (response.Status == 307) rememberPage(request, response);
  return response;
}

Response sendLogin(const Services& panel, const PageSources& sources, Request& request) {
  if (!panel.Sessions.HasLogin(request)) return sendShell(panel, sources, request);
  const auto user = GetLoginUser(panel, request);
  if (!user) return sayDatabaseIsAway(panel, request, user.error());
  if (*user) return web::Redirect(request.BasePath + "panel/");
  // The session has a login, but no user was found for it. A redirect to "panel/" would loop,
  // since forUser sends such a request back here.
  return sendShell(panel, sources, request);
}

Response sendUncached(const PageSources& sources, Request& request, const std::string& path) {
  Response response = web::SendFile(sources.FrontEnd, path, request);
  if (response.Status == 200) KeepUncached(response);
  return response;
}

Response sendCsrfToken(const Services& panel, Request& request) {
  RawJson token;
  // The token is written as a finished JSON string, quotes included, because RawJson goes into the
  // envelope as it stands.
  AppendJsonString(token.Text, panel.Sessions.EnsureCsrfToken(request));
  return Envelope(true, "", token);
}

bool acceptsHtml(const Request& request) {
  const std::string accepted = LowerAscii(request.GetHeader("Accept"));
  return accepted.empty() || accepted.contains("text/html") || accepted.contains("*/*");
}

// A page's address never ends like a file's, so that a missing script isn't answered with a page.
bool looksLikeFile(std::string_view path) {
  static constexpr std::string_view endings[] = {".js",   ".mjs",  ".cjs",  ".css",   ".map",        ".json",
                                                 ".png",  ".jpg",  ".jpeg", ".gif",   ".svg",        ".ico",
                                                 ".webp", ".avif", ".woff", ".woff2", ".ttf",        ".eot",
                                                 ".otf",  ".wasm", ".txt",  ".xml",   ".webmanifest"};
  // Without a slash, rfind gives npos, and adding 1 wraps to 0, so the whole path is the name.
  const std::string_view name = path.substr(path.rfind('/') + 1);
  const auto dot = name.rfind('.');
  // Only the last ending counts: "app.min.JS" is a file by ".js", while "v1.2" isn't, as ".2" is
  // not listed.
  return dot != name.npos && std::ranges::find(endings, LowerAscii(name.substr(dot))) != std::end(endings);
}

// The address of a page that only the front end knows, such as "panel/inbounds/5".
bool isDeepLink(std::string_view path) {
  // Compares whole folder names: "panel" covers "panel" and "panel/x", but not "panels".
  const auto isBelow = [&](std::string_view folder) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
  };
  return isBelow("panel") && !isBelow("panel/api") && !isBelow("panel/csrf-token") && !looksLikeFile(path);
}

Response answerUnknown(const Services& panel, const PageSources& sources, Request& request) {
  const bool gets = request.Method == "GET";
  const auto path = web::PathBelow(request.BasePath, request.Path());
  if (!path) {
    // True for the base path without its last slash: if that is "/x/", a request for "/x" is
    // redirected to "/x/".
    const bool lacksSlash = web::PathBelow(request.BasePath, fmt::format("{}/", request.Path())).has_value();
    return gets && lacksSlash ? web::Redirect(request.BasePath) : web::Bare(404);
  }
  // Assets have no route of their own and are served here. HEAD is accepted for them, but not for
  // pages.
  if ((gets || request.Method == "HEAD") && path->starts_with("assets/"))
    return web::SendAsset(sources.FrontEnd, *path, request);
  if (gets && acceptsHtml(request) && isDeepLink(*path)) return sendPanel(panel, sources, request);
  return web::Bare(404);
}

}  // namespace

void MountPages(web::Router& router, const Services& panel, const PageSources& sources) {
  // Each handler copies the file name, as the loop's variable is gone when a request comes.
  for (const std::string file : {"manifest.webmanifest", "pwa-register.js", "service-worker.js"})
    router.Add("GET", "/" + file,
               [&sources, file](Request& request) { return sendUncached(sources, request, file); });
  router.Add("GET", "/icons/:name", [&sources](Request& request) {
    return sendUncached(sources, request, "icons/" + request.Parameters.at("name"));
  });

  router.Add("GET", "/", [&](Request& request) { return sendLogin(panel, sources, request); });
  // These handlers capture by reference, which works because they use only the caller's objects.
  // Using `page` inside one would leave it dangling.
  for (const char* page :
       {"", "inbounds", "clients", "groups", "nodes", "settings", "xray", "outbound", "routing", "api-docs"})
    router.Add("GET", fmt::format("/panel/{}", page),
               [&](Request& request) { return sendPanel(panel, sources, request); });
  router.Add("GET", "/panel/csrf-token", [&](Request& request) {
    return forUser(panel, request, [&](const User&) { return sendCsrfToken(panel, request); });
  });
  router.Otherwise([&](Request& request) { return answerUnknown(panel, sources, request); });
}

bool IsPlainFile(std::string_view path) { return path.starts_with("assets/") || path.starts_with("icons/"); }

}  // namespace api
