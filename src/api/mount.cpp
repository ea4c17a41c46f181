#include "api/mount.h"

#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/frame/client_ids.h"
#include "api/frame/ignored.h"
#include "api/frame/packed_body.h"
#include "api/frame/repeats.h"
#include "api/frame/route.h"
#include "api/frame/state.h"
#include "api/routes/tables.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "db/record.h"
#include "runtime/node/headers.h"
#include "store/nodes/pending.h"
#include "store/nodes/sync_marks.h"
#include "store/panel/lead.h"
#include "wiring/control.h"
#include "wiring/nodes.h"
#include "wiring/runtime.h"
#include "wiring/storage.h"

namespace api {
namespace {

// An unauthenticated request that doesn't look like an API call gets a bare 404, which hides the API.
web::Response refuseStranger(const web::Request& request) {
  const bool knowsTheApi = request.GetHeader("Authorization").starts_with("Bearer ") || IsAjax(request);
  return web::Bare(knowsTheApi ? 401 : 404);
}

web::Response refuseScope() {
  web::Response refusal{
      .Status = 403,
      .Body = R"({"msg":"this API token is not permitted to access this endpoint","success":false})"};
  SayFault(refusal, {"Authorization", "scope"});
  return refusal;
}

bool changesInbounds(const Route& route) {
  const std::string_view pattern = route.Pattern;
  return ChangesSomething(route) && (pattern.starts_with("/inbounds/") || pattern.starts_with("/clients/"));
}

// Right after a start, "30 days more" could go by the end that a client had in an older copy of the database.
// Returns false if it has to be asked again later, as the nodes haven't told yet what they know.
bool awaitNodes(const Services& panel, const Route& route, web::Request& request) {
  nodes::NodeTrafficSyncJob& nodes = panel.Nodes.TrafficSyncJob;
  if (nodes.HasReports() || !changesInbounds(route) || SenderOf(panel, request) == changes::Sender::Master)
    return true;
  return nodes.AwaitReports(request.UntilStop);
}

// After a move, a shop that still calls the old server must notice, as what it orders there reaches nobody.
Result<void> checkPlace(const Services& panel, const Route& route, web::Request& request) {
  if (!request.ByToken || !changesInbounds(route) || panel.Runtime.Leadership.Leads() ||
      store::GetLead(panel.Storage.Database) != store::Lead::Replaced ||
      TRY(SenderOf(panel, request)) == changes::Sender::Master)
    return {};
  return FailAt({"address", "replaced"},
                "another server has taken the place of this panel, and must be called instead");
}

// Whether the master that has sent the request has left another mark since. Then it has given the request up,
// and goes by what this panel has reported meanwhile.
Result<bool> isGivenUp(const Services& panel, const web::Request& request) {
  const std::string marks(request.GetHeader(runtime::MarkHeader));
  return !marks.empty() && !TRY(store::HasLatestMark(panel.Storage.Database, marks));
}

// PostgreSQL reads a name only up to a NUL, so it would find a client that the inbounds' entries don't have.
Answer handle(const Services& panel, const Route& route, web::Request& request) {
  for (const auto& [name, value] : request.Parameters) TRY(CheckBodyText(value));
  TRY(checkPlace(panel, route, request));
  if (TRY(isGivenUp(panel, request))) return web::Response{.Status = 409, .Body = "it comes too late"};
  return route.Handler(panel, request);
}

// Returns whether a client whom the request names by his id was renamed before anything was written. Then the
// path has his new email.
bool wasRenamed(const Services& panel, web::Request& request, const Answer& answer) {
  if (answer.Value) return false;
  const Error& error = answer.Value.error();
  if (!error.Is(RenamedMeanwhile) && !error.Is(db::NotFound)) return false;
  return FollowClient(panel, request).value_or(false) || error.Is(RenamedMeanwhile);
}

// Another program may rename clients without pause.
Answer handleUntilFound(const Services& panel, const Route& route, web::Request& request) {
  constexpr int mostAttempts = 100;
  const store::Condition isMeant(CheckOfClient(request));
  for (int attempts = 1;; ++attempts) {
    Answer answer = handle(panel, route, request);
    if (attempts == mostAttempts || !wasRenamed(panel, request, answer)) return answer;
  }
}

// A refusal changes nothing, so whoever repeats the request may have better luck.
std::chrono::milliseconds timeForRepeats(const Route& route, const Answer& answer) {
  if (!ChangesSomething(route) || !answer.Value || answer.Whole) return {};
  return route.IsSecret ? Repeats::Briefly : Repeats::Long;
}

// What a newer master sends for newer nodes is nothing that anybody could mend.
std::vector<std::string> ignoredMembers(const Services& panel, const Route& route, web::Request& request) {
  std::vector<std::string> members = IgnoredMembers(route, request);
  if (members.empty() || SenderOf(panel, request).value_or(changes::Sender::Panel) == changes::Sender::Panel)
    return members;
  return {};
}

web::Response run(const Services& panel, const Route& route, web::Request& request) {
  const UnixMs begun = panel.Now();
  const auto found = FollowClient(panel, request);
  const auto state = ShownState(panel, route, request);
  const store::Condition isAsSeen(CheckOfState(panel, route, request));
  const store::Condition hasGroup(CheckOfGroup(request));
  Answer answer = found ? handleUntilFound(panel, route, request) : Answer(found.error());
  if (!state && answer.Value) answer = state.error();
  const auto keptFor = timeForRepeats(route, answer);
  const bool isPending = answer.Value && !answer.Whole && changesInbounds(route) &&
                         store::WaitsForNode(panel.Storage.Database, begun, panel.Runtime.Router.Away());
  const bool showsState = answer.Value && !answer.Whole && route.Shows;
  const auto ignored = answer.Whole ? std::vector<std::string>() : ignoredMembers(panel, route, request);
  web::Response response = ToResponse(panel, route, request, std::move(answer));
  if (showsState) SayState(response, *state);
  if (isPending) SayNodePending(response);
  if (!ignored.empty()) SayIgnored(response, ignored);
  response.KeptFor = keptFor;
  return response;
}

// What a master pushes of an inbound with 50,000 clients, and more.
constexpr std::size_t longestBody = 256 << 20;

// Masters pack what they send. From anybody else, a few kilobytes could use up the memory. Returns false for
// such a body.
bool allowLongBody(Scope caller, web::Request& request) {
  const bool isPacked = Trim(request.GetHeader("Content-Encoding")) == "zstd";
  const bool isMaster = request.ByToken && caller != Monitor;
  if (caller != Monitor) request.LongestBody = isPacked ? runtime::LongestPackedBody : longestBody;
  return isMaster || !isPacked;
}

web::Response serve(const Services& panel, const Route& route, web::Request& request) {
  const auto caller = Authenticate(panel, request);
  if (!caller) return DatabaseIsAway(caller.error().Text);
  if (!*caller) return refuseStranger(request);
  if (!request.ByToken) panel.Control.DomainTrial.Pass();
  if (!MayCall(**caller, route, request.Method)) return refuseScope();
  if (!allowLongBody(**caller, request)) return web::Bare(415);
  if (!awaitNodes(panel, route, request)) return web::Bare(503);
  return UnpackBody(request, [&](web::Request& unpacked) {
    const CsrfToken place = route.File ? CsrfToken::InHeader : CsrfToken::InHeaderOrForm;
    if (IsForged(panel, unpacked, place)) return web::Bare(403);
    return run(panel, route, unpacked);
  });
}

// After an import under way, only reading everything again gives a sound answer. A change is refused instead:
// its caller had the old database in mind.
web::Response serveAsErrand(const Services& panel, const Route& route, web::Request& request) {
  constexpr int mostAttempts = 3;
  for (int attempts = 1;; ++attempts) {
    const Errand errand(panel.Storage.Database.UntilReplaced());
    web::Response response = serve(panel, route, request);
    if (request.Method != "GET" || !errand.IsVoid() || attempts == mostAttempts) return response;
  }
}

// What changes nothing may still take long or disturb others, such as a test, so its repeats wait, too.
web::Handler handlerOf(const Services& panel, const Route& route) {
  web::Handler serve = [&panel, &route](web::Request& request) {
    return serveAsErrand(panel, route, request);
  };
  if (route.Method == std::string_view("GET")) return serve;
  return web::Around({panel.Repeats.Step(panel)}, std::move(serve));
}

}  // namespace

void Mount(web::Router& router, const Services& panel) {
  for (const auto& table : AllTables())
    for (const Route& route : table)
      router.Add(route.Method, fmt::format("/panel/api{}", route.Pattern), handlerOf(panel, route));
}

}  // namespace api
