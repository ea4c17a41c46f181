#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/frame/repeats.h"
#include "api/mount.h"
#include "base/encoding/encoding.h"
#include "base/limits/places.h"
#include "base/logging/stranger_log.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "base/time/time_zone.h"
#include "host/first_login.h"
#include "model/events.h"
#include "web/client_address.h"
#include "web/sessions.h"
#include "wiring/access.h"
#include "wiring/control.h"
#include "wiring/host.h"
#include "wiring/storage.h"

namespace api {
namespace {

struct LoginForm {
  std::string Username;
  std::string Password;
  std::string TwoFactorCode;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&LoginForm::Username>("username"),
        Key<&LoginForm::Password>("password"),
        Key<&LoginForm::TwoFactorCode>("twoFactorCode"),
    };
    return fields;
  }
};

// Nobody has a longer name. Limiter, log and notifiers keep what strangers send.
constexpr std::size_t longestName = 1000;

// Each takes a worker and much of a processor's time, and others need those too. The bound for one address or
// IPv6 network keeps a single flood from shutting everybody else out. Against floods from many networks,
// those who have logged in before have places of their own.
struct LoginPlaces {
  Places OfStrangers{32, 4};
  Places OfKnownBrowsers{8, 4};
};

class Attempt {
  using Browser = store::Users::Browser;

 public:
  Attempt(const Services& panel, const LoginSources& sources, const LoginPlaces& places,
          web::Request& request, LoginForm form)
      : panel_(panel),
        sources_(sources),
        request_(request),
        form_(std::move(form)),
        token_(tokenOfBrowser()),
        browser_(token_.empty() ? Browser::Unknown : Browser::Known),
        places_(browser_ == Browser::Known ? places.OfKnownBrowsers : places.OfStrangers),
        address_(GetRemoteIp(panel, request)),
        network_(web::NetworkOf(address_)),
        counted_(browser_ == Browser::Known ? "browser " + token_ : network_),
        around_(browser_ == Browser::Known ? LoginLimiter::Networks() : web::NetworksAround(address_)) {}

  web::Response Answer() {
    if (form_.Username.empty()) return refuse("pages.login.toasts.emptyUsername");
    if (form_.Password.empty()) return refuse("pages.login.toasts.emptyPassword");
    const Places::Place place = places_.Take(network_);
    if (!place) {
      logger::WarnAboutStranger("login refused, as many are being checked: IP={}", Quoted(address_));
      return refuse("manyLogins");
    }
    const std::string name = limitedName();
    const LoginLimiter::Permit permit = sources_.Limiter.Allow(counted_, name, around_);
    if (!permit.IsAllowed) return fail("too many failed attempts", permit.BlockedUntil);

    const auto user = panel_.Access.Users.CheckUser(request_.UntilStop, form_.Username, form_.Password,
                                                    form_.TwoFactorCode, browser_);
    if (!user) {
      if (user.error().Is(store::InvalidTwoFactorCode)) return fail("invalid 2FA code", permit.BlockedUntil);
      if (user.error().Is(store::InvalidCredentials)) return fail("invalid credentials", permit.BlockedUntil);
      // The database failed, which is not the caller's fault.
      logger::Error("login: {}", user.error().Text);
      sources_.Limiter.Forgive(counted_, name, around_);
      return refuse("somethingWentWrong");
    }
    sources_.Limiter.RegisterSuccess(counted_, name, around_);
    sources_.Limiter.Spare(network_);
    logger::Info("logged in successfully: username={}, IP={}", Quoted(form_.Username), Quoted(address_));
    notify("success", "");
    SetLoginUser(panel_, request_, *user);
    panel_.Control.DomainTrial.Pass();
    host::RemoveFirstLogin(panel_.Storage.Environment);
    web::Response welcome = Envelope(true, Translate(panel_, request_, "pages.login.toasts.successLogin"));
    welcome.KeptFor = Repeats::Briefly;  // it holds a cookie, and a two-factor code counts only once
    return welcome;
  }

 private:
  // Returns what tells this browser from others if the user has logged in with it before, or "" for a
  // stranger's. A new password makes strangers of all.
  std::string tokenOfBrowser() const {
    const web::Session latest = panel_.Sessions.LatestLogin(request_);
    if (latest.UserId == 0) return "";
    const auto user = panel_.Access.Users.GetUser(latest.UserId);
    const bool isHis =
        user && user->LoginEpoch == latest.LoginEpoch && AsMeant(user->Username) == AsMeant(form_.Username);
    return isHis ? latest.CsrfToken : "";
  }

  // Under which the limiter counts failures. It changes with the password, so that an operator who has
  // mistyped the old one too often gets in with a new one at once.
  std::string limitedName() const {
    const auto user = panel_.Access.Users.GetFirstUser();
    return fmt::format("{} {}", user ? user->LoginEpoch : 0, AsMeant(form_.Username));
  }

  web::Response refuse(std::string_view id) const { return Envelope(false, Translate(panel_, request_, id)); }

  // The response never reveals the reason.
  web::Response fail(const char* reason, UnixMs blockedUntil) {
    const std::string block =
        blockedUntil ? ", blocked_until=" + FormatRfc3339(blockedUntil / 1000 * 1000, TimeZone::Utc()) : "";
    logger::WarnAboutStranger("failed login: username={}, IP={}, reason={}{}", Quoted(form_.Username),
                              Quoted(address_), Quoted(reason), block);
    notify("fail", reason);
    return refuse("pages.login.toasts.wrongUsernameOrPassword");
  }

  void notify(const char* status, const char* reason) const {
    const TimeZone zone = panel_.Storage.Settings.GetTimeLocation().value_or(TimeZone());
    sources_.Events.Publish({
        .Type = "login.attempt",
        .Source = address_,
        .Data = LoginEventData{.Username = EscapeHtml(form_.Username),
                               .IP = address_,
                               .Time = FormatTime(panel_.Now(), zone),
                               .Status = status,
                               .Reason = reason},
        .IsByStranger = std::string_view(status) == "fail",
    });
  }

  const Services& panel_;
  const LoginSources& sources_;
  web::Request& request_;
  const LoginForm form_;
  const std::string token_;
  const Browser browser_;
  const Places& places_;
  const std::string address_;
  const std::string network_;

  // Where failures count together. Strangers may have the operator's address, as clients of his proxy do, and
  // must not lock him out.
  const std::string counted_;
  const LoginLimiter::Networks around_;
};

web::Response login(const Services& panel, const LoginSources& sources, const LoginPlaces& places,
                    web::Request& request) {
  auto form = ReadBody<LoginForm>(request);
  if (!form || form->Username.size() > longestName)
    return Envelope(false, Translate(panel, request, "pages.login.toasts.invalidFormData"));
  return Attempt(panel, sources, places, request, *std::move(form)).Answer();
}

web::Response logout(const Services& panel, web::Request& request) {
  if (const auto user = GetLoginUser(panel, request); user && *user)
    logger::Info("logged out successfully: username={}", Quoted((*user)->Username));
  panel.Sessions.Clear(request);
  return {.Body = R"({"success":true})", .Headers = {{"Cache-Control", "no-store"}}};
}

web::Response getTwoFactorEnable(const Services& panel, web::Request& request) {
  const auto enabled = panel.Storage.Settings.Get<&AllSetting::TwoFactorEnable>();
  if (!enabled) return ToResponse(panel, Route(), request, enabled.error());
  return ToResponse(panel, Route(), request, json::value(*enabled));
}

web::Response sponsors(host::Sponsors& source, const web::Request& request) {
  const auto list = source.GetSponsors(request.UntilStop);
  if (list) return Envelope(true, "", ToJson(*list));
  logger::Debug("sponsors fetch failed: {}", list.error().Text);
  return Envelope(false, "");
}

web::Response sponsorLogo(host::Sponsors& source, const web::Request& request) {
  auto logo = source.GetSponsorLogo(request.UntilStop, request.Parameters.at("name"));
  if (logo)
    return {.ContentType = std::move(logo->ContentType),
            .Body = std::move(logo->Image),
            .Headers = {{"Cache-Control", "public, max-age=3600"}}};
  logger::Debug("sponsor logo failed: {}", logo.error().Text);
  return web::Bare(404);
}

}  // namespace

void MountLogin(web::Router& router, const Services& panel, const LoginSources& sources) {
  const auto post = [&](const char* pattern, auto handler, std::vector<web::Middleware> steps = {}) {
    router.Add("POST", pattern, web::Around(std::move(steps), [&panel, handler](web::Request& request) {
                 const Errand errand(panel.Storage.Database.UntilReplaced());
                 return IsForged(panel, request) ? web::Bare(403) : handler(request);
               }));
  };
  const auto places = std::make_shared<LoginPlaces>();
  const auto withCookie = [&](web::Request& request, const web::Handler& next) {
    return panel.Sessions.Step(request, next);  // here already, as the answer that is kept needs its cookie
  };
  post("/login", [&, places](web::Request& request) { return login(panel, sources, *places, request); },
       {panel.Repeats.Step(panel), withCookie});
  post("/logout", [&](web::Request& request) { return logout(panel, request); });
  post("/getTwoFactorEnable", [&](web::Request& request) { return getTwoFactorEnable(panel, request); });

  router.Add("GET", "/csrf-token", [&](web::Request& request) {
    return web::Response{.Body = CompactJson(json::object{{"success", true},
                                                          {"obj", panel.Sessions.EnsureCsrfToken(request)}})};
  });
  router.Add("GET", "/sponsors",
             [&](web::Request& request) { return sponsors(panel.Host.Sponsors, request); });
  router.Add("GET", "/sponsors/logo/:name",
             [&](web::Request& request) { return sponsorLogo(panel.Host.Sponsors, request); });
}

}  // namespace api
