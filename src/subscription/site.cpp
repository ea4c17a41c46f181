/*
 * Answers the subscription server's requests, from the path to the finished response. Answer
 * guards against exceptions, and route finds the format and creates a Visit, which carries what is
 * learned about one request from step to step. The format methods get their content from collect,
 * which turns refused devices and unfinished reads into errors, and finish in deliver, which adds
 * headers and records the fetch. Errors travel back to route, where failed picks the status.
 */
#include "subscription/site.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "base/threads/errand.h"
#include "base/threads/panic.h"
#include "store/panel/sub_domains.h"
#include "subscription/links/syntax.h"
#include "subscription/serving/origin.h"
#include "web/steps.h"

namespace subscription {

// One request for a subscription.
struct Site::Visit {
  // Only borrowed: the visit lives inside route and must not outlive the request.
  const web::Request& Request;
  std::string SubId;
  std::string_view UserAgent;
  subscription::Origin Origin;
  std::vector<web::Header> Headers;  // sent with any response, errors included
  bool IsLegacy = false;  // see Routes::Match
  bool IsDownload = false;
  std::optional<std::string_view> Refusal;  // see Query; nullopt until the device was looked at
  LongDocuments::Place Place;
};

namespace {

// Raised by collect for content that may be complete a little later; failed turns it into a 503.
constexpr ErrorKind incomplete;
// Raised by collect when the device may not have the subscription; failed turns it into a 404.
constexpr ErrorKind refusedDevice;

constexpr const char* plainText = "text/plain; charset=utf-8";
constexpr const char* jsonText = "application/json; charset=utf-8";

std::optional<Pattern> compileUserAgentRegex(const char* label, const std::string& setting,
                                             const std::string& fallback) {
  // A blank setting selects the fallback. If that is empty too, there is no pattern and the format
  // is not detected.
  const std::string text = Trim(setting).empty() ? fallback : Trim(setting);
  if (text.empty()) return std::nullopt;
  auto pattern = Pattern::Compile(text);
  if (pattern) return *std::move(pattern);
  logger::Warning("Invalid {} User-Agent regex {}; falling back to default {}: {}", label, Quoted(text),
                  Quoted(fallback), pattern.error().Text);
  // The blank setting makes this call compile the fallback, which must therefore be empty or a
  // valid expression: an invalid one would lead back here without end.
  return compileUserAgentRegex(label, "", fallback);
}

std::string sanitizeUserAgentForLog(std::string_view text) {
  constexpr int longest = 512;  // characters
  std::string clean;
  for (int count = 0; count < longest && !text.empty(); ++count) {
    const std::size_t size = CharacterSize(text);
    const std::string_view character = text.substr(0, size);
    // The comparison goes by bytes, so the range from DEL to U+009F also takes in stray
    // continuation bytes such as a lone 0x85. Printable characters beyond it, such as "é", stay.
    // Line breaks become spaces, so a User-Agent cannot start a log line of its own.
    const bool isControl = character < " " || (character >= "\x7f" && character <= "\u009f");
    clean += isControl ? " " : character;
    // At least one byte goes each time, so that even a size of zero moves the text on.
    text.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return clean;
}

void logSubscriptionRoute(const char* branch, std::string_view userAgent) {
  // Asked first, so that messages beyond the ration cost no cleaning of the text.
  if (!MayLogRequest()) return;
  logger::Debug("Subscription request routed: branch={} user_agent={}", branch,
                Quoted(sanitizeUserAgentForLog(userAgent)));
}

// Browsers name text/html in Accept. The query "html=1" is the one that metadataFor puts into the
// built-in profile URL, so the two must agree.
bool wantsPage(const web::Request& request) {
  return LowerAscii(request.GetHeader("Accept")).contains("text/html") || request.Query("html") == "1" ||
         EqualIgnoringCase(request.Query("view"), "html");
}

bool wantsInfo(const web::Request& request) { return EqualIgnoringCase(request.Query("format"), "info"); }

void offerAs(web::Response& response, std::string_view parameter) {
  response.Headers.push_back({"Content-Disposition", fmt::format("attachment; {}", parameter)});
}

web::Response failed(const Error& error) {
  // No log entry, since nothing has failed: the app gets the same status as for an unknown
  // subscription.
  if (error.Is(refusedDevice)) return web::Bare(404);
  // These three kinds pass by themselves. Anything else is unexpected and gets logged, with a 500
  // that does not reveal the reason.
  if (!error.Is(db::Unreachable) && !error.Is(DatabaseReplaced) && !error.Is(incomplete)) {
    logger::Warning("sub: request failed: {}", error.Text);
    return web::Bare(500);
  }
  // Apps keep what they have until the database's server is back, an import has ended or a source was read.
  web::Response later = web::Bare(503);
  later.Headers.push_back({"Retry-After", "5"});
  return later;
}

}  // namespace

// Everything that can fail is read before the constructor runs, so a Site exists only with its
// metadata and domains complete.
Result<std::shared_ptr<Site>> Site::Open(Sources sources, AllSetting settings) {
  Metadata metadata{.Title = settings.SubTitle, .Announce = settings.SubAnnounce};
  metadata.SupportUrl = TRY(sources.Settings.GetSubSupportUrl());
  // The mode "builtin" needs the request's own address, so metadataFor fills that URL in for each
  // visit. In other modes it stays empty.
  if (settings.SubProfileMode == "custom") metadata.ProfileUrl = TRY(sources.Settings.GetSubProfileUrl());
  auto domains = TRY(store::GetSubDomains(sources.Settings));
  return std::shared_ptr<Site>(
      new Site(std::move(sources), std::move(settings), std::move(metadata), std::move(domains)));
}

// Members are initialized in the order of their declaration in the class, so sources_ and
// settings_ must be declared before those that read them here. The page keeps a reference to
// settings_, and the handler in answer_ keeps `this`, so a Site has to stay where it was built. A
// User-Agent pattern exists only if its format is enabled and detection is on, and serveDetected
// takes a missing one as switched off.
Site::Site(Sources sources, AllSetting settings, Metadata metadata, std::vector<std::string> domains)
    : sources_(std::move(sources)),
      settings_(std::move(settings)),
      metadata_(std::move(metadata)),
      routes_(settings_),
      clashUserAgent_(
          settings_.SubClashEnable && settings_.SubClashAutoDetect
              ? compileUserAgentRegex("Clash/Mihomo", settings_.SubClashUserAgentRegex, "(?i)(clash|mihomo)")
              : std::nullopt),
      jsonUserAgent_(settings_.SubJsonEnable && settings_.SubJsonAutoDetect
                         ? compileUserAgentRegex("Xray JSON", settings_.SubJsonUserAgentRegex, "")
                         : std::nullopt),
      headers_(settings_, sources_.Routing, sources_.JsonRouting),
      clash_(sources_.Routing,
             {settings_.SubClashEnableRouting, settings_.SubClashRules, settings_.SubClashRemoteDNS}),
      json_(settings_, sources_.Database, sources_.JsonRouting),
      page_({sources_.Settings, sources_.FrontEnd, sources_.IsAnyOnline}, settings_),
      longDocuments_(sources_.FreeMemory),
      answer_(web::Around({web::CheckDomain(std::move(domains))},
                          [this](web::Request& request) { return route(request); })) {}

// The web server would log an exception with the request's path.
web::Response Site::Answer(web::Request& request) {
  // This is what remains if an exception leaves the handler before it has returned a response.
  web::Response response = web::Bare(500);
  if (const auto panic = CatchPanic([&] { response = answer_(request); }))
    logger::Error("sub: request failed: {} | {}", panic->Text, panic->Stack);
  return response;
}

web::Response Site::route(web::Request& request) {
  if (request.Method != "GET" && request.Method != "HEAD") return web::Bare(404);
  // Assets come first, so the page's files need neither a subscription nor a look at the device.
  if (const std::string_view asset = routes_.AssetOf(request.Path()); !asset.empty())
    return web::SendAsset(sources_.FrontEnd, asset, request);
  auto match = routes_.Find(request.Path());
  if (!match) return web::Bare(404);

  const Errand errand(sources_.Database.UntilReplaced());
  Visit visit{request, std::move(match->SubId), request.GetHeader("User-Agent"),
              ResolveRequest(request, sources_.Settings)};
  visit.IsLegacy = match->IsLegacy;
  Result<web::Response> answer = match->IsHwidStatus ? hwidStatus(visit) : serve(match->Format, visit);
  web::Response response = answer ? *std::move(answer) : failed(answer.error());
  web::KeepUncached(response);
  // Added after an error has become a response, so that a refused device also finds its X-Hwid
  // headers on the 404.
  std::ranges::move(visit.Headers, std::back_inserter(response.Headers));
  return response;
}

// Routes ----------------------------------------------------------------------------------------------------

Result<web::Response> Site::serve(Format format, Visit& visit) {
  using Shape = SubJsonService::Shape;
  // "format=info" wins over any other wish, including "view=raw" and a browser's Accept header.
  if (wantsInfo(visit.Request)) return serveInfo(visit);
  visit.IsDownload = format != Format::Links && EqualIgnoringCase(visit.Request.Query("view"), "raw");
  // A browser that follows a "view=raw" link still accepts text/html, so the download has to be
  // ruled out before the page is considered. The links have no download, and "view=raw" changes
  // nothing there.
  if (!visit.IsDownload && wantsPage(visit.Request)) return serveSubPage(visit);
  switch (format) {
    // This path serves any app, so the User-Agent decides which format it gets.
    case Format::Links: return serveDetected(visit);
    case Format::Json:
      return serveJsonBody(visit, settings_.SubJsonAlwaysArray ? Shape::Array : Shape::ObjectIfSingle,
                           visit.IsDownload ? jsonText : plainText);
    case Format::Clash: return serveClashBody(visit);
  }
  // A new format needs a case of its own above, because reaching this point is undefined behavior.
  std::unreachable();
}

Result<web::Response> Site::serveDetected(Visit& visit) {
  // A 404 here means that the subscription has nothing in this format, so the next one is tried:
  // Clash, then JSON, then the links. An error, such as a refused device, leaves at once through
  // TRY and is not tried again in another format.
  if (clashUserAgent_ && clashUserAgent_->FoundIn(visit.UserAgent))
    if (web::Response response = TRY(serveClashBody(visit)); response.Status != 404) {
      logSubscriptionRoute("clash", visit.UserAgent);
      return response;
    }
  if (jsonUserAgent_ && jsonUserAgent_->FoundIn(visit.UserAgent))
    if (web::Response response = TRY(serveJsonBody(visit, SubJsonService::Shape::Array, jsonText));
        response.Status != 404) {
      logSubscriptionRoute("json", visit.UserAgent);
      return response;
    }
  logSubscriptionRoute("raw", visit.UserAgent);
  return serveLinks(visit);
}

Result<web::Response> Site::hwidStatus(const Visit& visit) {
  const auto slots = TRY(sources_.Devices.SlotsOf(visit.SubId));
  // An unknown subscription and one whose slots are not in use get the same answer.
  if (!slots || !slots->AreInUse) return web::Bare(404);
  // Without a limit the status is inactive and reports no registered devices, even if some are
  // known. With a limit of 3 and 5 taken, the remainder is 0 rather than -2.
  const bool isLimited = slots->Limit > 0;
  const json::object status{{"active", isLimited},
                            {"limit", slots->Limit},
                            {"registered", isLimited ? slots->Taken : 0},
                            {"remaining", std::max<std::int64_t>(slots->Limit - slots->Taken, 0)},
                            {"full", slots->AreFull()}};
  return web::Response{.ContentType = jsonText, .Body = CompactJson(status)};
}

Result<std::string_view> Site::refusalOf(Visit& visit) {
  const auto header = [&](std::string_view name) { return std::string(visit.Request.GetHeader(name)); };
  const store::Device device{header("X-HWID"), header("User-Agent"), header("X-Device-OS"),
                             header("X-Ver-OS"), header("X-Device-Model")};
  using Verdict = store::DeviceVerdict;
  // Admit decides about this very device, unlike SlotsOf, which the page and the status use to
  // read the numbers alone.
  const Verdict verdict = TRY(sources_.Devices.Admit(visit.SubId, device));
  // The headers describe the slots as well as the verdict, so an admitted device gets some too:
  // the one that takes the last slot may see X-Hwid-Limit.
  for (const auto& [name, holds] : {std::pair("X-Hwid-Active", verdict.Slots.Limit > 0),
                                    {"X-Hwid-Not-Supported", verdict.Outcome == Verdict::Unnamed},
                                    {"X-Hwid-Limit", verdict.Slots.AreFull()},
                                    {"X-Hwid-Max-Devices-Reached", verdict.Outcome == Verdict::Surplus}})
    if (holds) visit.Headers.push_back({name, "true"});
  // Empty text stands for an admitted device; collect and deliver both test for that.
  if (verdict.Outcome == Verdict::Allowed) return "";
  return verdict.Outcome == Verdict::Surplus ? Hindrance::BeyondDevices : Hindrance::UnnamedDevice;
}

// The page --------------------------------------------------------------------------------------------------

Result<std::optional<json::object>> Site::buildSubPageData(Visit& visit) {
  // A reader is not an app: collect then asks for no device verdict and lets partial content
  // through, so opening the page takes no device slot.
  Content content = TRY(collect(visit, Format::Links, Audience::Reader));
  // A subscription with a hindrance still gets its page, where the reader can see the reason. Only
  // when there is neither content nor hindrance do the callers answer 404.
  if (!content.Exists && content.Service.Hindrances.empty()) return std::nullopt;
  // A missing list is no error here, unlike in serveLinks: the page then shows the usage without
  // links.
  const auto links = ListLinks(content).value_or(std::vector<ShareLink>());
  json::object context = TRY(page_.Context(content, links, metadataFor(visit, content), visit.Origin.Scheme));
  const auto slots = TRY(sources_.Devices.SlotsOf(visit.SubId)).value_or(store::DeviceSlots());
  context["devices"] = slots.Taken;
  context["deviceLimit"] = slots.Limit;
  return context;
}

Result<web::Response> Site::serveSubPage(Visit& visit) {
  logSubscriptionRoute("html", visit.UserAgent);
  const auto context = TRY(buildSubPageData(visit));
  return context ? page_.Html(*context) : web::Bare(404);
}

Result<web::Response> Site::serveInfo(Visit& visit) {
  logSubscriptionRoute("info", visit.UserAgent);
  auto context = TRY(buildSubPageData(visit));
  return context ? Page::Info(*std::move(context)) : web::Bare(404);
}

// The three formats -----------------------------------------------------------------------------------------

Result<web::Response> Site::serveLinks(Visit& visit) {
  Content content = TRY(collect(visit, Format::Links));
  const auto links = ListLinks(content);
  if (!links) return web::Bare(404);
  std::string body = PlainBody(*links);
  const std::string routing = headers_.IncyRoutingLine(visit.UserAgent);
  // Appended before the encoding below, so that an encoded body contains the routing line as well.
  if (!routing.empty()) body += routing + '\n';

  web::Response response =
      deliver(visit, content, plainText, settings_.SubEncrypt ? Base64Encode(body) : body);
  // The body already carries the routing, so the header of that name goes. This has to follow
  // deliver, which applies the common headers.
  if (!routing.empty())
    std::erase_if(response.Headers, [](const web::Header& header) { return header.Name == "Routing"; });
  return response;
}

Result<web::Response> Site::serveJsonBody(Visit& visit, SubJsonService::Shape shape, const char* type) {
  Content content = TRY(collect(visit, Format::Json));
  auto body = json_.GetJson(content, shape);
  // This status also tells serveDetected to go on to the links.
  if (!body) return web::Bare(404);
  web::Response response = deliver(visit, content, type, *std::move(body));
  if (visit.IsDownload) offerAs(response, R"(filename="subscription.json")");
  return response;
}

Result<web::Response> Site::serveClashBody(Visit& visit) {
  Content content = TRY(collect(visit, Format::Clash));
  auto written = visit.IsLegacy ? clash_.GetClashLegacy(content) : clash_.GetClash(content);
  // The reader gets the reason as text with a 422, while other errors go on through TRY to the
  // common handling in route.
  if (!written && written.error().Is(NoClashForWindowsProxies))
    return web::Response{.Status = 422, .ContentType = plainText, .Body = written.error().Text};
  ClashDocument document = TRY(std::move(written));
  // An empty Userinfo marks a document with nothing to serve. In serveDetected the 404 leads on to
  // the next format.
  if (document.Userinfo.empty()) return web::Bare(404);

  web::Response response =
      deliver(visit, content, "application/yaml; charset=utf-8", std::move(document.Body));
  // Clash apps name the profile after the file.
  const std::string title = metadataFor(visit, content).Title;
  // A download gets a fixed name with its extension. Otherwise the title serves as the name,
  // percent-encoded because a header cannot carry every character: "My servers" becomes
  // "My%20servers".
  if (visit.IsDownload) offerAs(response, R"(filename="subscription.yaml")");
  else if (!title.empty()) offerAs(response, "filename*=UTF-8''" + PathEscape(title));
  return response;
}

Result<Content> Site::collect(Visit& visit, Format format, Audience audience) {
  const bool isApp = audience == Audience::App;
  // Asked once for each visit. When serveDetected tries several formats it comes here up to three
  // times, and repeated calls would add the X-Hwid headers again.
  if (isApp && !visit.Refusal) visit.Refusal = TRY(refusalOf(visit));
  const std::string_view refusal = isApp ? *visit.Refusal : "";
  Content content =
      TRY(sources_.Collector.Collect({visit.SubId, visit.Origin.Host, format, audience, refusal}));
  // If the collector has put an info entry into the content, the refused device receives that.
  // Without one there is nothing to tell it, and the request fails.
  if (!refusal.empty() && content.Info.Is == InfoEntry::None)
    return FailAs(refusedDevice, "the device is refused");
  // An app would replace its servers with the part that was read, so it gets an error and keeps
  // its old list. A reader may see the part.
  if (content.IsPartial && isApp) return FailAs(incomplete, "an external subscription was not read yet");
  // Taken with the first content and held until the visit ends, so a second attempt in another
  // format keeps the same place.
  if (!visit.Place) {
    auto place = longDocuments_.Begin(content);
    if (!place) return FailAs(incomplete, "{}", place.error().Text);
    visit.Place = *std::move(place);
  }
  return content;
}

Metadata Site::metadataFor(const Visit& visit, const Content& content) const {
  Metadata metadata = RenderSubPlaceholders(metadata_, content.Owner);
  if (settings_.SubProfileMode == "builtin")
    metadata.ProfileUrl =
        fmt::format("{}://{}{}?html=1", visit.Origin.Scheme, visit.Origin.HostWithPort, visit.Request.Path());
  return metadata;
}

// Adds the common headers and records the fetch.
web::Response Site::deliver(const Visit& visit, const Content& content, const char* type, std::string body) {
  web::Response response{.ContentType = type, .Body = std::move(body)};
  headers_.Apply(visit.UserAgent, content.Userinfo, metadataFor(visit, content), response);
  // Refusal must be set by now, so deliver may only follow a collect for an app. HEAD requests,
  // refused devices and previews are served but not recorded as fetches.
  if (visit.Request.Method == "GET" && visit.Refusal->empty() && !store::IsPreview(visit.UserAgent))
    sources_.Fetches.RecordSubscriptionFetch(visit.SubId);
  return response;
}

}  // namespace subscription
