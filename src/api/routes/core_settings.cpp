// The core's page: its template, outbound counters, balancers, routing and data files.
#include "api/routes/tables.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/geodata/reference.h"
#include "model/panel/xray_template.h"
#include "store/inbounds/tags.h"
#include "store/traffic/outbounds.h"
#include "wiring/control.h"
#include "wiring/core.h"
#include "wiring/outbounds.h"
#include "wiring/storage.h"
#include "wiring/upkeep.h"

namespace api {
namespace {

// These handlers serve the page of the core: they read and store its template, show and reset
// outbound counters, query and steer balancers, test a route and look into the data files. Input
// is read and checked here, while the work is done by the services in panel. Stored values come
// from the settings and the database; balancers and route tests go to the core through
// panel.Core.Xray. Reading the template also gathers tags and active subscriptions into one view,
// which is sent as a text. The route table at the end binds paths to handlers and marks the POST
// routes that only read.
constexpr const char* cantReadCoreSettings = "pages.settings.toasts.getSettings";
constexpr const char* coreSettingsChanged = "pages.settings.toasts.modifySettings";  // also used for failures
// A text with n commas splits into n + 1 tokens, which is why the check refuses when the commas
// reach this number: 499 commas make 500 tokens and pass, 500 commas make 501 and don't.
constexpr int mostTokens = 500;

// The template --------------------------------------------------------------------------------------------

struct XraySettingView {
  RawJson XraySetting;
  RawJson InboundTags;
  RawJson ClientReverseTags;
  std::string OutboundTestUrl;
  RawJson GeodataSources;
  RawJson SubscriptionOutbounds;
  RawJson SubscriptionOutboundTags;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&XraySettingView::XraySetting>("xraySetting"),
        Key<&XraySettingView::InboundTags>("inboundTags"),
        Key<&XraySettingView::ClientReverseTags>("clientReverseTags"),
        Key<&XraySettingView::OutboundTestUrl>("outboundTestUrl"),
        Key<&XraySettingView::GeodataSources>("geodataSources"),
        Key<&XraySettingView::SubscriptionOutbounds>("subscriptionOutbounds").OmitEmpty(),
        Key<&XraySettingView::SubscriptionOutboundTags>("subscriptionOutboundTags").OmitEmpty(),
    };
    return fields;
  }
};

// An empty list becomes [], not an empty text, so the key still has a valid value.
RawJson asJson(const std::vector<std::string>& texts) { return {CompactJson(json::value_from(texts))}; }

// Adds the outbounds of active subscriptions to the view, beside the template and not inside it,
// so they don't look like a part of what is stored. It returns nothing: whatever goes wrong here
// leaves the view without them, and the page can still show the template.
void addSubscriptions(const Services& panel, XraySettingView& view) {
  auto active = panel.Outbounds.Subscriptions.GetActive();
  if (!active) return;
  const auto setting = ParseJson(view.XraySetting.Text);
  // Has to come before the loop, as it works on the lists that the loop empties. It is given the
  // template's own outbounds to compare with; if the template can't be parsed, the lists stay as
  // they are.
  if (setting) core::RemoveTakenTags(*active, At(*setting, "outbounds"));
  json::array outbounds;
  std::vector<std::string> tags;
  // Puts all of First before all of Last, in the outbounds and in the tags alike.
  for (auto* list : {&active->First, &active->Last})
    for (json::value& outbound : *list) {
      // The tag is copied before the outbound is moved away below. An outbound without a tag still
      // joins the outbounds, so the lists can differ in length: three outbounds, one of them
      // without a tag, give two tags.
      if (const auto tag = FindText(outbound, "tag"); !tag.empty()) tags.emplace_back(tag);
      outbounds.push_back(std::move(outbound));
    }
  // Leaves both members empty, so that neither key appears.
  if (outbounds.empty()) return;
  view.SubscriptionOutboundTags = asJson(tags);
  view.SubscriptionOutbounds.Text = CompactJson(std::move(outbounds));
}

// Not all parts weigh the same: without the template or the inbound tags the request fails, while
// unreadable reverse tags become an empty list and an unreadable test address an empty text.
Answer getXraySetting(const Services& panel, web::Request&) {
  const std::string setting = TRY(panel.Core.Template.GetXraySetting());
  const auto inboundTags = TRY(store::GetInboundTags(panel.Storage.Database));
  XraySettingView view{
      .XraySetting = {setting},
      .InboundTags = asJson(inboundTags),
      .ClientReverseTags =
          asJson(store::GetClientReverseTags(panel.Storage.Database).value_or(std::vector<std::string>())),
      .OutboundTestUrl = panel.Storage.Settings.GetXrayOutboundTestUrl().value_or(""),
      .GeodataSources = ToJson(panel.Upkeep.Geofiles.StandardGeodataSources())};
  // The template was put into the view as stored text, without being parsed. Were it broken, the
  // object built around it would be broken too, so the request ends here with an error instead.
  TRY(CheckJson(view.XraySetting.Text));
  addSubscriptions(panel, view);
  return json::value(ToJson(view).Text);  // the page parses it by itself
}

// Joins the two settings that this page shows and saves. The reading route names it under Shows
// and the updating route under Replaces, so both refer to the same state. A change to either
// setting changes the text. If the update route comes to store another setting, it belongs in here
// as well.
Result<std::string> templateAsStored(const Services& panel, db::Handle&, const web::Request&) {
  const store::Settings& settings = panel.Storage.Settings;
  return TRY(settings.GetXrayConfigTemplate()) + TRY(settings.GetXrayOutboundTestUrl());
}

struct XraySettingForm {
  RawJson XraySetting;
  std::string OutboundTestUrl;
  RawJson RenamedOutbounds;  // new tags by the old ones, which the panel's own connections follow

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&XraySettingForm::XraySetting>("xraySetting"),
                                       Key<&XraySettingForm::OutboundTestUrl>("outboundTestUrl"),
                                       Key<&XraySettingForm::RenamedOutbounds>("renamedOutbounds")};
    return fields;
  }
};

// Takes only pairs whose new tag is a text with something in it: {"a":"b","c":"","d":5} gives a to
// b and nothing else. A text that isn't a JSON object gives no renames and no error, so an update
// without them goes through.
store::OutboundRenames renamesIn(const RawJson& text) {
  store::OutboundRenames renames;
  for (const auto& [from, to] : ParseJsonObject(text.Text).value_or(json::object()))
    if (to.is_string() && !to.get_string().empty()) renames.emplace(from, to.get_string());
  return renames;
}

// Checks nothing itself: template and address go on as they were sent, and SaveTemplate's outcome
// is the answer. The renames go in the same call, not in a second one that could fail after the
// template was stored.
Answer updateCoreSettings(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<XraySettingForm>(request));
  return panel.Control.Core.SaveTemplate(form.XraySetting.Text, form.OutboundTestUrl,
                                         renamesIn(form.RenamedOutbounds));
}

Answer getDefaultCoreConfig(const Services&, web::Request&) { return TRY(GetDefaultXrayConfig()); }

// Has no step that returns an error, which is why its route names no message for failure.
Answer getXrayResult(const Services& panel, web::Request&) {
  return json::value(panel.Core.Xray.GetXrayResult());
}

// Outbound counters ---------------------------------------------------------------------------------------

struct TagForm {
  std::string Tag;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&TagForm::Tag>("tag")};
    return fields;
  }
};

Answer getOutboundsTraffic(const Services& panel, web::Request&) {
  return TRY(store::GetOutboundsTraffic(panel.Storage.Database));
}

Answer resetOutboundsTraffic(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<TagForm>(request));
  // Changes go through the writer, whereas getOutboundsTraffic reads from the database directly. A
  // failure within the function ends the request here.
  TRY(panel.Storage.Writer.Run(
      [&](store::Write& write) { return store::ResetOutboundTraffic(write, form.Tag); }));
  // An empty text stands for success without anything to tell.
  return json::value("");
}

// Balancers and routing -----------------------------------------------------------------------------------

struct BalancersForm {
  // Several tags in one text, parted by commas, such as a,b.
  std::string Tags;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&BalancersForm::Tags>("tags")};
    return fields;
  }
};

// Turns the list of statuses into an object with the tags as keys, so a,b can give
// {"a":{...},"b":{...}}. The keys come from the statuses, not from the request. Should a tag come
// up twice, the later status replaces the earlier one, and a status that can't be converted fails
// the whole request.
Answer balancerStatus(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<BalancersForm>(request));
  json::object byTag;
  for (const core::BalancerStatus& status :
       TRY(core::GetBalancersStatus(panel.Core.Xray.Latest(), CommaList(form.Tags))))
    byTag[status.Tag] = TRY(ParseJson(ToJson(status).Text));
  return json::value(std::move(byTag));
}

struct OverrideForm {
  std::string Tag;
  std::string Target;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&OverrideForm::Tag>("tag"), Key<&OverrideForm::Target>("target")};
    return fields;
  }
};

Answer balancerOverride(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<OverrideForm>(request));
  // Only the tag is required. An empty target has a meaning of its own, to lift the override, so
  // it must not be refused here.
  if (form.Tag.empty()) return Fail("tag is required\n");
  TRY(panel.Core.Xray.OverrideBalancer(form.Tag, form.Target));
  return json::value("");
}

// Derives from the request that the core's test takes, so the form can be passed on as it is. Port
// is the exception: it isn't among the keys but is filled from PortText by routeTest.
struct RouteTestForm : core::RouteTestRequest {
  RawJson PortText;  // a form sends a text, JSON a number

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&RouteTestForm::PortText>("port"),   Key<&RouteTestForm::InboundTag>("inboundTag"),
        Key<&RouteTestForm::Domain>("domain"),   Key<&RouteTestForm::IP>("ip"),
        Key<&RouteTestForm::Network>("network"), Key<&RouteTestForm::Protocol>("protocol"),
        Key<&RouteTestForm::Email>("email"),
    };
    return fields;
  }
};

Answer routeTest(const Services& panel, web::Request& request) {
  auto form = TRY(ReadBody<RouteTestForm>(request));
  const std::string& port = form.PortText.Text;
  // The order matters: ReadText writes form.Port, and the range is tested only after that worked.
  // So 443 passes, while abc, -1 and 65536 are refused. Without a port the inherited value stays
  // and the test goes on, and 0 is accepted as well.
  if (!port.empty() && (!ReadText(port, form.Port) || form.Port < 0 || form.Port > 65535))
    return Fail("invalid port\n");
  // One of the two is enough; with both, both are passed on.
  if (form.Domain.empty() && form.IP.empty()) return Fail("domain or ip is required\n");
  return TRY(core::TestRoute(panel.Core.Xray.Latest(), form));
}

// Data files ----------------------------------------------------------------------------------------------

std::int64_t numberInQuery(const web::Request& request, std::string_view name) {
  std::int64_t number = 0;
  return ReadText(request.Query(name), number) ? number : 0;
}

Answer geodataFiles(const Services& panel, web::Request&) { return TRY(panel.Core.Geodata.ListFiles()); }

Answer geodataCategories(const Services& panel, web::Request& request) {
  // File and search text go on unchecked, even when empty; only the numbers are converted.
  return TRY(panel.Core.Geodata.Categories(request.Query("file"), request.Query("q"),
                                           numberInQuery(request, "offset"),
                                           numberInQuery(request, "limit")));
}

Answer geodataEntries(const Services& panel, web::Request& request) {
  const std::string code = request.Query("code");
  // Refused before the data files are touched. A missing file parameter isn't caught here but left
  // to Entries.
  if (code.empty()) return Fail("code is required\n");
  return TRY(panel.Core.Geodata.Entries(request.Query("file"), code, request.Query("q"),
                                        numberInQuery(request, "offset"), numberInQuery(request, "limit")));
}

struct TokensForm {
  std::string Tokens;
  // Only the exact text ip selects rules for addresses. Anything else, also an empty text or IP in
  // capitals, is taken as site.
  std::string Kind;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&TokensForm::Tokens>("tokens"), Key<&TokensForm::Kind>("kind")};
    return fields;
  }
};

// Answers with what is wrong with the tokens, so a token that names nothing is a finding in the
// reply, not a failure of the request.
Answer geodataValidate(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<TokensForm>(request));
  // Counted before splitting: a body full of commas would take many times its size in memory.
  if (std::ranges::count(form.Tokens, ',') >= mostTokens) return Fail("too many tokens: over {}", mostTokens);
  return core::ValidateTokens(panel.Core.Geodata,
                              form.Kind == "ip" ? core::RuleKind::Ip : core::RuleKind::Site,
                              Split(form.Tokens, ','));
}

// ChangesNothing stands on the POST routes that merely read, as their method alone would suggest a
// change: the template, balancer status, route test and token check. Storing the template,
// resetting counters and overriding a balancer don't have it. A handler that begins to write must
// lose the mark. Query lists the parameters that the geodata handlers read by name, so both places
// have to change together.
constexpr Route coreSettingRoutes[] = {
    {.Method = "POST",
     .Pattern = "/xray/",
     .Handler = getXraySetting,
     .Failed = cantReadCoreSettings,
     .Summary = "Read the template of the core's configuration, as a text that holds JSON",
     .Reply = {.Example = R"("{\"xraySetting\":{},\"inboundTags\":[],\"outboundTestUrl\":\"\"}")"},
     .ChangesNothing = true,
     .Shows = templateAsStored},
    {.Method = "POST",
     .Pattern = "/xray/update",
     .Handler = updateCoreSettings,
     .Succeeded = coreSettingsChanged,
     .Failed = coreSettingsChanged,
     .Summary = "Check and store the template; a running core follows at once",
     .Body = Shape<XraySettingForm>(),
     .Replaces = templateAsStored},
    {.Method = "GET",
     .Pattern = "/xray/getDefaultJsonConfig",
     .Handler = getDefaultCoreConfig,
     .Failed = cantReadCoreSettings,
     .Summary = "Read the built-in template",
     .Reply = {.Example = R"({"log":{},"inbounds":[],"outbounds":[],"routing":{}})"}},
    {.Method = "GET",
     .Pattern = "/xray/getXrayResult",
     .Handler = getXrayResult,
     .Summary = "Read why the core ended last",
     .Reply = {.Example = R"("")"}},
    {.Method = "GET",
     .Pattern = "/xray/getOutboundsTraffic",
     .Handler = getOutboundsTraffic,
     .Failed = "pages.settings.toasts.getOutboundTrafficError",
     .Summary = "List how much went through each outbound",
     .Reply = ListShape<OutboundTraffics>()},
    {.Method = "POST",
     .Pattern = "/xray/resetOutboundsTraffic",
     .Handler = resetOutboundsTraffic,
     .Failed = "pages.settings.toasts.resetOutboundTrafficError",
     .Summary = "Begin to count an outbound anew, or all with the tag -alltags-",
     .Body = Shape<TagForm>()},
    {.Method = "POST",
     .Pattern = "/xray/balancerStatus",
     .Handler = balancerStatus,
     .Failed = WentWrong,
     .Summary = "Read what balancers choose now, by their tags",
     .Body = Shape<BalancersForm>(),
     .Reply = {.Example = R"({"b":{"tag":"b","running":true,"override":"","selected":["proxy"]}})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/xray/balancerOverride",
     .Handler = balancerOverride,
     .Failed = WentWrong,
     .Summary = "Force a balancer to one outbound; without a target it chooses again",
     .Body = Shape<OverrideForm>()},
    {.Method = "POST",
     .Pattern = "/xray/routeTest",
     .Handler = routeTest,
     .Failed = WentWrong,
     .Summary = "Ask the running core where it would send a connection",
     .Body = Shape<RouteTestForm>(),
     .Reply = Shape<core::RouteTestResult>(),
     .ChangesNothing = true},
    {.Method = "GET",
     .Pattern = "/xray/geodata/files",
     .Handler = geodataFiles,
     .Failed = WentWrong,
     .Summary = "List the core's data files",
     .Reply = ListShape<core::GeoFile>()},
    {.Method = "GET",
     .Pattern = "/xray/geodata/categories",
     .Handler = geodataCategories,
     .Failed = WentWrong,
     .Summary = "List the categories of a data file",
     .Reply = Shape<core::GeoCategoryPage>(),
     .Query = "file q offset limit"},
    {.Method = "GET",
     .Pattern = "/xray/geodata/entries",
     .Handler = geodataEntries,
     .Failed = WentWrong,
     .Summary = "List the entries of a category",
     .Reply = Shape<core::GeoEntryPage>(),
     .Query = "file code q offset limit"},
    {.Method = "POST",
     .Pattern = "/xray/geodata/validate",
     .Handler = geodataValidate,
     .Failed = WentWrong,
     .Summary = "Tell which tokens of routing rules name nothing that is in the data files",
     .Body = Shape<TokensForm>(),
     .Reply = ListShape<core::GeodataTokenIssue>(),
     .ChangesNothing = true},
};

}  // namespace

// Hands out a view of the static table, which nothing else outside this unnamed namespace can
// reach by name; no copy is made.
std::span<const Route> CoreSettingRoutes() { return coreSettingRoutes; }

}  // namespace api
