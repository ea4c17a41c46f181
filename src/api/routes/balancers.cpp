// The balancers that JSON subscriptions offer. Those of the core's routing are in core_settings.cpp.
#include "store/inbounds/balancers.h"

#include "api/routes/tables.h"
#include "base/text/text.h"
#include "model/panel/all_setting.h"
#include "wiring/changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr const char* invalidId = "pages.settings.subBalancers.toasts.invalidId";
constexpr const char* cantDelete = "pages.settings.subBalancers.toasts.delete";

// Holds texts, so that an error can quote the one that doesn't parse.
struct BalancerForm {
  // Each member is bound to its form key in Fields below; a new one must be added there too, or it
  // is never read.
  std::string Remark;
  std::string Strategy;
  std::int64_t SortOrder = 0;
  std::vector<std::string> Enabled;  // empty if the field is absent
  std::vector<std::string> InboundIds;
  std::string MemberWeights;

  static std::span<const Field> Fields() {
    using F = BalancerForm;
    // Static, because the returned span only points to the array.
    static constexpr Field fields[] = {
        Key<&F::Remark>("remark"),         Key<&F::Strategy>("strategy"),
        Key<&F::SortOrder>("sortOrder"),   Key<&F::Enabled>("enabled"),
        Key<&F::InboundIds>("inboundIds"), Key<&F::MemberWeights>("memberWeights"),
    };
    return fields;
  }
};

// The switch is kept apart from the balancer, whose own plain bool can't tell "off" from "not
// mentioned".
struct Submitted {
  SubBalancer Balancer;
  std::optional<bool> Enabled;
};

Result<std::map<std::int64_t, double>> parseWeights(const std::string& text) {
  std::map<std::int64_t, double> weights;
  // Blank text and "null" both mean that no weights were given, which is no error.
  if (Trim(text).empty() || Trim(text) == "null") return weights;
  for (const auto& [key, weight] : TRY(ParseJsonObject(text))) {
    // JSON keys are texts, so {"3": 1.5, "7": 2} becomes 3 to 1.5 and 7 to 2. The first bad key or
    // value rejects the whole map.
    const auto inboundId = ParseInteger(key);
    if (!inboundId || !weight.is_number()) return Fail("{} is no inbound id with a number", Quoted(key));
    weights[*inboundId] = weight.to_number<double>();
  }
  return weights;
}

Result<Submitted> parseSubBalancerForm(const BalancerForm& form) {
  Submitted given{
      .Balancer = {.Remark = form.Remark, .Strategy = form.Strategy, .SortOrder = form.SortOrder}};
  // The optional is filled only if the field was sent, so an absent one stays empty. If it was
  // sent repeatedly, the first value counts.
  if (!form.Enabled.empty() && !ReadText(form.Enabled.front(), given.Enabled.emplace()))
    return Fail("invalid enabled {}: invalid syntax", Quoted(form.Enabled.front()));
  for (const std::string& text : form.InboundIds) {
    const auto id = ParseInteger(text);
    if (!id) return Fail("invalid inbound id {}: invalid syntax", Quoted(text));
    // Order and duplicates are kept as sent; whether such inbounds exist isn't checked here.
    given.Balancer.InboundIds.push_back(*id);
  }
  // Not unwrapped with TRY, so that the message can quote the full text ahead of the detail.
  const auto weights = parseWeights(form.MemberWeights);
  if (!weights) return Fail("invalid memberWeights {}: {}", Quoted(form.MemberWeights), weights.error().Text);
  given.Balancer.MemberWeights = *weights;
  return given;
}

// Reads a form, or a balancer in the JSON of the answers.
Result<Submitted> readBalancer(web::Request& request) {
  // Tested by prefix, so "application/json; charset=utf-8" counts as JSON. Any other type, or
  // none, is read as a form.
  if (!LowerAscii(request.GetHeader("Content-Type")).starts_with("application/json"))
    return parseSubBalancerForm(TRY(ReadBody<BalancerForm>(request)));
  Submitted given;
  given.Balancer = TRY(ReadJsonBody<SubBalancer>(request));
  // The body is parsed a second time because the record no longer shows whether "enabled" was
  // there. A null or a missing key leaves the choice to the handler.
  if (TRY(ParseJsonObject(request.Body))["enabled"].is_bool()) given.Enabled = given.Balancer.Enabled;
  return given;
}

// Stricter than PathId: zero and negative numbers are refused as well, with the same message as
// text that is no number.
Result<std::int64_t> parseID(const web::Request& request) {
  const auto id = PathId(request);
  if (!id || *id <= 0) return FailAs(BadPathId, "invalid id {}", Quoted(request.Parameters.at("id")));
  return id;
}

Answer listBalancers(const Services& panel, web::Request&) {
  return TRY(store::ListSubBalancers(panel.Storage.Database));
}

Answer getBalancer(const Services& panel, web::Request& request) {
  return TRY(store::GetSubBalancer(panel.Storage.Database, TRY(parseID(request))));
}

// Reads through the handle it is given, not the panel's database, so it sees what that handle
// sees. The table uses it to show a balancer and to show what an update replaces.
Result<std::string> balancerAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  return ToJson(TRY(store::GetSubBalancer(handle, TRY(parseID(request))))).Text;
}

Answer createBalancer(const Services& panel, web::Request& request) {
  Submitted given = TRY(readBalancer(request));
  // A new balancer is on unless the call says otherwise. For a form this is also the step that
  // brings the switch into the record.
  given.Balancer.Enabled = given.Enabled.value_or(true);
  return TRY(panel.Changes.SubBalancers.Create(given.Balancer));
}

Answer updateBalancer(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(parseID(request));
  const Submitted given = TRY(readBalancer(request));
  // The optional is passed on as it is, since only the update can keep the stored switch when none
  // was sent. A default here would turn balancers on or off unasked.
  return TRY(panel.Changes.SubBalancers.Update(id, given.Balancer, given.Enabled));
}

// Serves both DELETE and the POST route ending in "/del".
Answer removeBalancer(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(parseID(request));
  TRY(panel.Changes.SubBalancers.Delete(id));
  return json::value("");
}

// Shared by create and update, whose bodies have the same form.
constexpr JsonShape balancerShape =
    Shape<SubBalancer>(R"({"remark":"Fastest","strategy":"leastPing","inboundIds":[1,2]})");

constexpr Route subBalancerRoutes[] = {
    {.Method = "GET",
     .Pattern = "/sub-balancers",
     .Handler = listBalancers,
     .Failed = "pages.settings.subBalancers.toasts.list",
     .Summary = "List the balancers of JSON subscriptions",
     .Reply = ListShape<SubBalancer>()},
    {.Method = "POST",
     .Pattern = "/sub-balancers",
     .Handler = createBalancer,
     .Failed = "pages.settings.subBalancers.toasts.create",
     .Summary = "Create a subscription balancer",
     .Body = balancerShape,
     .Reply = Shape<SubBalancer>()},
    {.Method = "GET",
     .Pattern = "/sub-balancers/:id",
     .Handler = getBalancer,
     .Failed = "pages.settings.subBalancers.toasts.list",
     .BadId = invalidId,
     .Summary = "Read a subscription balancer",
     .Reply = Shape<SubBalancer>(),
     .Shows = balancerAsStored},
    {.Method = "POST",
     .Pattern = "/sub-balancers/:id",
     .Handler = updateBalancer,
     .Failed = "pages.settings.subBalancers.toasts.update",
     .BadId = invalidId,
     .Summary = "Replace a subscription balancer; without \"enabled\" it stays on or off",
     .Body = balancerShape,
     .Reply = Shape<SubBalancer>(),
     .Replaces = balancerAsStored},
    {.Method = "DELETE",
     .Pattern = "/sub-balancers/:id",
     .Handler = removeBalancer,
     .Failed = cantDelete,
     .BadId = invalidId,
     .Summary = "Delete a subscription balancer"},
    {.Method = "POST",
     .Pattern = "/sub-balancers/:id/del",
     .Handler = removeBalancer,
     .Failed = cantDelete,
     .BadId = invalidId,
     .Summary = "Delete a subscription balancer, for callers that can't send DELETE"},
};

}  // namespace

// The table lives as long as the program, so the span can be kept.
std::span<const Route> SubBalancerRoutes() { return subBalancerRoutes; }

}  // namespace api
