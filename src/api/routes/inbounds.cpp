// Inbounds: lists, changes, resets, fallbacks and links. Masters manage the inbounds of their nodes here.
#include "store/nodes/inbounds.h"

#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/frame/clean_input.h"
#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "base/json/comments.h"
#include "base/text/text.h"
#include "model/clients/rules.h"
#include "model/protocols/brought.h"
#include "runtime/node/headers.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/rows.h"
#include "store/nodes/data_id.h"
#include "store/nodes/sync_marks.h"
#include "store/traffic/calendars.h"
#include "store/traffic/masters.h"
#include "store/views/inbound_lists.h"
#include "store/views/inbound_options.h"
#include "wiring/changes.h"
#include "wiring/nodes.h"
#include "wiring/servers.h"
#include "wiring/storage.h"
#include "wiring/subscriptions.h"

namespace api {
namespace {

constexpr const char* cantReadInbounds = "pages.inbounds.toasts.obtain";
constexpr const char* inboundCreated = "pages.inbounds.toasts.inboundCreateSuccess";
constexpr const char* inboundUpdated = "pages.inbounds.toasts.inboundUpdateSuccess";
constexpr const char* inboundDeleted = "pages.inbounds.toasts.inboundDeleteSuccess";

Result<std::int64_t> userOf(const Services& panel, web::Request& request) {
  const auto user = TRY(GetLoginUser(panel, request));
  return user ? user->Id : 0;
}

store::InboundLists listsOf(const Services& panel) {
  return {panel.Storage.Database, panel.Storage.Settings};
}

// The pages have no use for an inbound's clients, which may fill megabytes.
bool wantsBare(const web::Request& request) { return request.Query("bare") == "1"; }

// Reads ---------------------------------------------------------------------------------------------------

// A master takes what the list lacks as deleted, unless the headers say that it is from another database, or
// from an older copy of this one.
Answer listInbounds(const Services& panel, web::Request& request) {
  if (wantsBare(request)) return TRY(listsOf(panel).GetBareInbounds(TRY(userOf(panel, request))));
  const std::string master(request.GetHeader(runtime::MasterHeader));
  const std::string mark = master.empty() ? "" : TRY(store::MarkOfMaster(panel.Storage.Database, master));
  const std::int64_t user = TRY(userOf(panel, request));
  const auto inbounds =
      TRY(master.empty() ? listsOf(panel).GetInbounds(user) : listsOf(panel).GetReport(user));
  web::Response response = Envelope(true, "", ToJson(inbounds));
  response.Headers.push_back(
      {"X-kor-Data-Id", TRY(store::DataId(panel.Storage.Database, panel.Storage.Writer))});
  if (!master.empty())
    response.Headers.push_back({runtime::MarkHeader, mark.empty() ? runtime::NoMark : mark});
  return panel.Nodes.Reports.Shortened(request, std::move(response));
}

Answer listSlim(const Services& panel, web::Request& request) {
  if (wantsBare(request)) return TRY(listsOf(panel).GetBareInbounds(TRY(userOf(panel, request))));
  return TRY(listsOf(panel).GetInboundsSlim(TRY(userOf(panel, request)), panel.Now()));
}

Answer listOptions(const Services& panel, web::Request& request) {
  return TRY(store::GetInboundOptions(panel.Storage.Database, TRY(userOf(panel, request))));
}

Answer getAllLinks(const Services& panel, web::Request& request) {
  const std::string host = GetRequestHost(panel, request);
  return json::value_from(
      TRY(panel.Subscriptions.Links.GetAllInboundLinks(host, TRY(userOf(panel, request)))));
}

Answer getInbound(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  if (wantsBare(request)) return store::WithoutClients(TRY(store::GetInbound(panel.Storage.Database, id)));
  return TRY(listsOf(panel).GetInboundDetail(id, panel.Now()));
}

// Clients come and go all the time, and an edit of the inbound keeps them.
Result<std::string> inboundAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  store::BareInbound inbound = store::WithoutClients(TRY(store::GetInbound(handle, TRY(PathId(request)))));
  inbound.ClientCount.reset();
  inbound.Up = inbound.Down = inbound.LastTrafficResetTime = 0;
  inbound.Certificates = {};
  return ToJson(inbound).Text;
}

Result<std::string> fallbacksAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  return ToJson(TRY(store::GetFallbacksOf(handle, TRY(PathId(request))))).Text;
}

Answer getFallbacks(const Services& panel, web::Request& request) {
  return TRY(store::GetFallbacksOf(panel.Storage.Database, TRY(PathId(request))));
}

Answer getKernelReadiness(const Services& panel, web::Request&) {
  return panel.Servers.KernelReadiness.Get();
}

// Changes -------------------------------------------------------------------------------------------------

Result<store::ToldClients> toldClients(web::Request& request, changes::Sender sender) {
  if (sender == changes::Sender::Panel) return store::ToldClients();
  return std::move(TRY(ReadBody<store::WithToldClients>(request)).Told);
}

void dropZeroNode(Inbound& inbound) {
  if (inbound.NodeID == 0) inbound.NodeID.reset();
}

// Whoever brings an inbound from the core's configuration may have left its comments in.
Result<void> dropComments(web::Request& request) {
  TRY(request.ReadBody());
  if (CheckJson(request.Body)) return {};
  if (std::string bare = WithoutComments(request.Body); CheckJson(bare)) request.Body = std::move(bare);
  return {};
}

Result<Inbound> readNewInbound(web::Request& request) {
  TRY(dropComments(request));
  Inbound inbound = TRY(TranslateNew(TRY(ReadBody<BroughtInbound>(request))));
  TRY(CleanInput(inbound));
  TRY(CheckGivenEnd(inbound.ExpiryTime, 0));
  TRY(CheckGivenQuota("total", inbound.Total, 0));
  return inbound;
}

Answer addInbound(const Services& panel, web::Request& request) {
  const changes::Sender sender = TRY(SenderOf(panel, request));
  Inbound inbound =
      TRY(sender == changes::Sender::Master ? ReadBody<Inbound>(request) : readNewInbound(request));
  inbound.UserId = TRY(userOf(panel, request));
  dropZeroNode(inbound);
  const store::ToldClients told = TRY(toldClients(request, sender));
  return TRY(panel.Changes.Inbounds.AddInbound(std::move(inbound), sender, told));
}

Result<Inbound> readEditedInbound(const Services& panel, web::Request& request, std::int64_t id) {
  BroughtInbound brought;
  brought.ShareAddrStrategy.clear();  // if not sent, the share address is kept
  TRY(dropComments(request));
  TRY(ReadBodyInto(request, BroughtInbound::Fields(), &brought));
  Inbound inbound = TRY(TranslateEdited(std::move(brought)));
  TRY(CleanInput(inbound, [&] { return store::GetInbound(panel.Storage.Database, id); }));
  return inbound;
}

Result<Inbound> readSentInbound(web::Request& request) {
  Inbound inbound{.ShareAddrStrategy = ""};
  TRY(ReadBodyInto(request, Inbound::Fields(), &inbound));
  return inbound;
}

Answer updateInbound(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const changes::Sender sender = TRY(SenderOf(panel, request));
  Inbound inbound = TRY(sender == changes::Sender::Master ? readSentInbound(request)
                                                          : readEditedInbound(panel, request, id));
  inbound.Id = id;
  dropZeroNode(inbound);
  const store::ToldClients told = TRY(toldClients(request, sender));
  auto stored = panel.Changes.Inbounds.UpdateInbound(
      std::move(inbound), sender, std::string(request.GetHeader(runtime::StateHeader)), told);
  if (!stored && stored.error().Is(changes::StateChanged))
    return web::Response{.Status = 409, .Body = stored.error().Text};
  TRY(stored);
  if (wantsBare(request)) return store::WithoutClients(*std::move(stored));
  return *std::move(stored);
}

Answer findDisagreements(const Services& panel, web::Request& request) {
  const Inbound stored = TRY(store::GetInbound(panel.Storage.Database, TRY(PathId(request))));
  Inbound edited = stored;
  TRY(ReadBodyInto(request, Inbound::Fields(), &edited));
  return json::value_from(panel.Subscriptions.Links.PartsVoidedBy(stored, edited));
}

Answer giveDomain(const Services& panel, web::Request& request) {
  return TRY(panel.Changes.BulkClients.GiveDomain(TRY(PathId(request))));
}

struct InboundImportForm {
  RawJson Data;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&InboundImportForm::Data>("data")};
    return fields;
  }
};

bool isMissing(const Services& panel, std::int64_t nodeId) {
  const auto nodeIds = store::GetNodeIds(panel.Storage.Database);
  return nodeIds && !std::ranges::binary_search(*nodeIds, nodeId);
}

// Shows how the panel understands what was typed or pasted as JSON, which may have been written for the core.
Answer readInbound(const Services&, web::Request& request) {
  const auto form = TRY(ReadBody<InboundImportForm>(request));
  return TRY(TranslateNew(TRY(ReadBroughtInbound(form.Data.Text))));
}

Answer importInbound(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<InboundImportForm>(request));
  Inbound inbound = TRY(TranslateNew(TRY(ReadBroughtInbound(form.Data.Text))));
  // Exports of earlier versions may break the other rules; this one would keep the core from starting.
  for (const Issue& issue : CheckRules(Inbound::Fields(), &inbound))
    if (issue.Field == "port") return Fail("{}", issue.Message);
  inbound.UserId = TRY(userOf(panel, request));
  dropZeroNode(inbound);
  if (inbound.NodeID && isMissing(panel, *inbound.NodeID)) inbound.NodeID.reset();
  for (ClientTraffic& row : inbound.ClientStats) row.Enable = true;
  return TRY(panel.Changes.Inbounds.AddInbound(std::move(inbound), changes::Sender::Panel));
}

Answer removeInbound(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  TRY(panel.Changes.Inbounds.DelInbound(id, TRY(SenderOf(panel, request))));
  return json::value(id);
}

struct ChosenInbounds {
  std::vector<std::int64_t> Ids;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ChosenInbounds::Ids>("ids")};
    return fields;
  }
};

Answer removeInbounds(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ChosenInbounds>(request));
  return panel.Changes.Inbounds.DelInbounds(form.Ids);
}

Answer removeAllClients(const Services& panel, web::Request& request) {
  return TRY(panel.Changes.BulkClients.DelAllClients(TRY(PathId(request))));
}

Answer switchInbound(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  return panel.Changes.Inbounds.SetInboundEnable(id, TRY(ReadBody<EnableForm>(request)).Enable);
}

struct SortForm {
  std::optional<std::int64_t> SubSortIndex;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&SortForm::SubSortIndex>("subSortIndex").Must("required")};
    return fields;
  }
};

Answer setSubSortIndex(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const auto form = TRY(ReadBody<SortForm>(request));
  return panel.Changes.Inbounds.SetInboundSubSortIndex(id, form.SubSortIndex.value_or(0));
}

struct FallbacksForm {
  std::vector<InboundFallback> Fallbacks;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Nested<&FallbacksForm::Fallbacks>("fallbacks").Must("given")};
    return fields;
  }
};

Answer setFallbacks(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  return panel.Changes.Inbounds.SetFallbacks(id, TRY(ReadJsonBody<FallbacksForm>(request)).Fallbacks);
}

// Traffic -------------------------------------------------------------------------------------------------

Answer resetInboundTraffic(const Services& panel, web::Request& request) {
  return panel.Changes.Inbounds.ResetInboundTraffic(TRY(PathId(request)));
}

Answer resetAllInboundTraffics(const Services& panel, web::Request&) {
  return panel.Changes.Inbounds.ResetAllTraffics();
}

struct TrafficPush {
  std::string MasterGuid;
  std::vector<ClientGlobalTraffic> Traffics;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&TrafficPush::MasterGuid>("masterGuid"),
                                       Nested<&TrafficPush::Traffics>("traffics")};
    return fields;
  }
};

struct MarkForm {
  std::string MasterGuid;
  std::string Mark;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&MarkForm::MasterGuid>("masterGuid").Must("required,max=64"),
                                       Key<&MarkForm::Mark>("mark").Must("required,max=64")};
    return fields;
  }
};

Answer leaveMark(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<MarkForm>(request));
  return panel.Storage.Writer.Run(
      [&](store::Write& write) { return store::LeaveMark(write, form.MasterGuid, form.Mark); });
}

struct KeptCalendar {
  std::string TimeZone;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&KeptCalendar::TimeZone>("timeZone")};
    return fields;
  }
};

Answer takeCalendar(const Services& panel, web::Request& request) {
  const auto told = TRY(ReadJsonBody<store::MasterCalendar>(request));
  return KeptCalendar{TRY(panel.Storage.Writer.Run(
      [&](store::Write& write) { return store::TakeCalendar(write, panel.Storage.Settings, told); }))};
}

Answer pushClientTraffics(const Services& panel, web::Request& request) {
  const auto push = TRY(ReadJsonBody<TrafficPush>(request));
  TRY(panel.Storage.Writer.Run([&](store::Write& write) -> Result<void> {
    const UnixMs markedAt = store::TimeOfLatest(TRY(store::MarkOfMaster(write, push.MasterGuid)));
    return store::AcceptGlobalTraffic(write, push.MasterGuid, markedAt, push.Traffics);
  }));
  return Answer(Nothing()).Saying("success");
}

Answer listClientTraffics(const Services& panel, web::Request& request) {
  const UnixMs since = ParseInteger(request.Query("since")).value_or(0);
  return TRY(store::GlobalTrafficSince(panel.Storage.Database, request.Query("masterGuid"), since));
}

constexpr const char* inboundExample =
    R"({"remark": "example", "enable": true, "protocol": "vless", "port": 8443,
        "settings": {"decryption": "none"}, "streamSettings": {"network": "tcp"}})";

constexpr Route inboundRoutes[] = {
    {.Method = "GET",
     .Pattern = "/inbounds/list",
     .Scopes = NodeSync,
     .Handler = listInbounds,
     .Failed = cantReadInbounds,
     .Summary = "The inbounds of the panel's user, with the traffic of their clients",
     .Reply = ListShape<Inbound>()},
    {.Method = "GET",
     .Pattern = "/inbounds/list/slim",
     .Handler = listSlim,
     .Failed = cantReadInbounds,
     .Summary = "The same with short entries for clients; with bare=1 only their number, as clientCount",
     .Reply = ListShape<store::BareInbound>(),
     .Query = "bare"},
    {.Method = "GET",
     .Pattern = "/inbounds/options",
     .Handler = listOptions,
     .Failed = cantReadInbounds,
     .Summary = "Inbounds to pick from",
     .Reply = ListShape<store::InboundOption>()},
    {.Method = "GET",
     .Pattern = "/inbounds/allLinks",
     .Handler = getAllLinks,
     .Failed = cantReadInbounds,
     .Summary = "The share links of all clients",
     .Reply = {.Example = R"(["vless://..."])"}},
    {.Method = "GET",
     .Pattern = "/inbounds/amneziawgKernelReadiness",
     .Handler = getKernelReadiness,
     .Summary = "Whether the host's kernel can serve AmneziaWG",
     .Reply = Shape<servers::amneziawg::Readiness>()},
    {.Method = "GET",
     .Pattern = "/inbounds/get/:id",
     .Handler = getInbound,
     .Failed = cantReadInbounds,
     .BadId = "",
     .Summary = "One inbound; with bare=1 without its clients",
     .Reply = Shape<store::BareInbound>(),
     .Query = "bare",
     .Shows = inboundAsStored},
    {.Method = "GET",
     .Pattern = "/inbounds/:id/fallbacks",
     .Handler = getFallbacks,
     .Failed = cantReadInbounds,
     .BadId = "",
     .Summary = "Where an inbound hands connections that are not its own",
     .Reply = ListShape<InboundFallback>(),
     .Shows = fallbacksAsStored},
    {.Method = "POST",
     .Pattern = "/inbounds/add",
     .Scopes = NodeSync,
     .Handler = addInbound,
     .Succeeded = inboundCreated,
     .Failed = WentWrong,
     .Summary = "Create an inbound",
     .Body = Shape<Inbound>(inboundExample),
     .Reply = Shape<Inbound>(),
     .ListsIssues = true,
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/inbounds/update/:id",
     .Scopes = NodeSync,
     .Handler = updateInbound,
     .Succeeded = inboundUpdated,
     .Failed = WentWrong,
     .BadId = inboundUpdated,
     .Summary =
         "Change an inbound; its clients and whether it is on stay. With bare=1 the answer has no clients",
     .Body = Shape<Inbound>(inboundExample),
     .Reply = Shape<store::BareInbound>(),
     .Query = "bare",
     .ListsIssues = true,
     .IsSecret = true,
     .Replaces = inboundAsStored},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/voided",
     .Handler = findDisagreements,
     .Failed = WentWrong,
     .Summary =
         "What a change of an inbound makes void in the links that were handed out; it changes nothing",
     .Body = Shape<Inbound>(inboundExample),
     .Reply = {.Example = R"(["port", "keys"])"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/giveDomain",
     .Handler = giveDomain,
     .Failed = WentWrong,
     .Summary = "Give the clients of an MTProto inbound its fake-TLS domain; their earlier links end",
     .Reply = Shape<changes::BulkAdjustResult>()},
    {.Method = "POST",
     .Pattern = "/inbounds/read",
     .Handler = readInbound,
     .Failed = WentWrong,
     .Summary = "Show how the panel understands an inbound that may have been written for the core",
     .Body = Shape<InboundImportForm>(),
     .Reply = Shape<Inbound>(),
     .IsSecret = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/inbounds/import",
     .Handler = importInbound,
     .Succeeded = inboundCreated,
     .Failed = WentWrong,
     .Summary = "Create an inbound from an exported one, or from one of a core's configuration",
     .Body = Shape<InboundImportForm>(),
     .Reply = Shape<Inbound>(),
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/inbounds/del/:id",
     .Scopes = NodeSync,
     .Handler = removeInbound,
     .Succeeded = inboundDeleted,
     .Failed = WentWrong,
     .BadId = inboundDeleted,
     .Summary = "Delete an inbound; its clients stay"},
    {.Method = "POST",
     .Pattern = "/inbounds/bulkDel",
     .Handler = removeInbounds,
     .Failed = WentWrong,
     .Summary = "Delete many inbounds",
     .Body = Shape<ChosenInbounds>(),
     .Reply = Shape<changes::BulkDelInboundResult>()},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/delAllClients",
     .Handler = removeAllClients,
     .Failed = WentWrong,
     .Summary = "Delete all clients of an inbound, also from other inbounds",
     .Reply = Shape<changes::BulkDeleteResult>()},
    {.Method = "POST",
     .Pattern = "/inbounds/setEnable/:id",
     .Scopes = NodeSync,
     .Handler = switchInbound,
     .Succeeded = inboundUpdated,
     .Failed = WentWrong,
     .BadId = inboundUpdated,
     .Summary = "Switch an inbound on or off",
     .Body = Shape<EnableForm>()},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/subSortIndex",
     .Scopes = NodeSync,
     .Handler = setSubSortIndex,
     .Succeeded = inboundUpdated,
     .Failed = WentWrong,
     .BadId = inboundUpdated,
     .Summary = "Move an inbound in subscriptions",
     .Body = Shape<SortForm>()},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/fallbacks",
     .Handler = setFallbacks,
     .Succeeded = inboundUpdated,
     .Failed = WentWrong,
     .Summary = "Replace the fallbacks of an inbound",
     .Body = Shape<FallbacksForm>(),
     .Replaces = fallbacksAsStored},
    {.Method = "POST",
     .Pattern = "/inbounds/:id/resetTraffic",
     .Scopes = NodeSync,
     .Handler = resetInboundTraffic,
     .Succeeded = "pages.inbounds.toasts.resetInboundTrafficSuccess",
     .Failed = WentWrong,
     .BadId = inboundUpdated,
     .Summary = "Set an inbound's counters to zero"},
    {.Method = "POST",
     .Pattern = "/inbounds/resetAllTraffics",
     .Scopes = NodeSync,
     .Handler = resetAllInboundTraffics,
     .Succeeded = "pages.inbounds.toasts.resetAllTrafficSuccess",
     .Failed = WentWrong,
     .Summary = "Set the counters of all inbounds to zero"},
    {.Method = "POST",
     .Pattern = "/inbounds/pushClientTraffics",
     .Scopes = NodeSync,
     .Handler = pushClientTraffics,
     .Failed = WentWrong,
     .Summary = "Tell a node what its master counted for clients",
     .Body = Shape<TrafficPush>()},
    {.Method = "GET",
     .Pattern = "/inbounds/clientTraffics",
     .Scopes = NodeSync,
     .Handler = listClientTraffics,
     .Failed = WentWrong,
     .Summary = "What a master has told of clients who were reset after it had left a mark",
     .Reply = ListShape<ClientGlobalTraffic>(),
     .Query = "masterGuid since"},
    {.Method = "POST",
     .Pattern = "/inbounds/mark",
     .Scopes = NodeSync,
     .Handler = leaveMark,
     .Failed = WentWrong,
     .Summary = "Leave a mark by which a master recognizes an older copy of the node's database",
     .Body = Shape<MarkForm>()},
    {.Method = "POST",
     .Pattern = "/inbounds/calendar",
     .Scopes = NodeSync,
     .Handler = takeCalendar,
     .Failed = WentWrong,
     .Summary =
         "Tell a node the time zone by which days and months end for what its master leads there. It answers "
         "with the one that it keeps to",
     .Body = Shape<store::MasterCalendar>(),
     .Reply = Shape<KeptCalendar>()},
};

}  // namespace

std::span<const Route> InboundRoutes() { return inboundRoutes; }

}  // namespace api
