// Routes for single clients, and those through which a master queries the clients of its nodes.
#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/frame/clean_input.h"
#include "api/frame/client_change.h"
#include "api/frame/client_ids.h"
#include "api/routes/tables.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/clients/payload.h"
#include "model/clients/renewal_preview.h"
#include "model/meanings.h"
#include "runtime/node/headers.h"
#include "store/clients/external_links.h"
#include "store/clients/told_clients.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/nodes/pending.h"
#include "store/traffic/calendars.h"
#include "store/traffic/counters.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"
#include "store/views/client_lists.h"
#include "wiring/changes.h"
#include "wiring/core.h"
#include "wiring/host.h"
#include "wiring/nodes.h"
#include "wiring/storage.h"
#include "wiring/subscriptions.h"

namespace api {
namespace {

constexpr const char* cantReadClients = "pages.inbounds.toasts.obtain";
constexpr const char* clientAdded = "pages.inbounds.toasts.inboundClientAddSuccess";
constexpr const char* clientUpdated = "pages.inbounds.toasts.inboundClientUpdateSuccess";
constexpr const char* clientDeleted = "pages.inbounds.toasts.inboundClientDeleteSuccess";
constexpr const char* cleared = "pages.inbounds.toasts.logCleanSuccess";
constexpr const char* notCleared = "pages.inbounds.toasts.updateSuccess";

using Ids = std::vector<std::int64_t>;

// Only for handlers whose pattern contains ":email"; at() throws for a parameter that the route
// doesn't have.
std::string emailOf(const web::Request& request) { return request.Parameters.at("email"); }

// Reading -------------------------------------------------------------------------------------------------

struct ClientDetails {
  // The record as stored, except for its flow, which settingsOf replaces with the effective one.
  ClientRecord Client;
  Ids InboundIds;
  std::vector<ClientExternalLink> ExternalLinks;
  // This and the next two members are live values that only detailsOf fills. In a result of
  // settingsOf they keep their defaults.
  std::int64_t UsedTraffic = 0;
  bool IsServed = true;
  std::vector<Hindrance> Hindrances;
  RawJson TunnelAllowedIPs;

  static std::span<const Field> Fields() {
    // Static, because callers get a span that points to it. A member missing from this table
    // doesn't appear in the JSON.
    static constexpr Field fields[] = {
        Nested<&ClientDetails::Client>("client"),
        Key<&ClientDetails::InboundIds>("inboundIds").ShowEmptyList(),
        Nested<&ClientDetails::ExternalLinks>("externalLinks"),
        Key<&ClientDetails::UsedTraffic>("usedTraffic").Means(InBytes),
        Key<&ClientDetails::IsServed>("served").Means("whether any server lets him in now"),
        Nested<&ClientDetails::Hindrances>("hindrances")
            .Means("why he isn't served as he should be, the most important first")
            .OmitEmpty(),
        Key<&ClientDetails::TunnelAllowedIPs>("tunnelAllowedIPs")
            .Means("the client's addresses on each of his tunnels, by inbound"),
    };
    return fields;
  }
};

// Collects what is stored about a client, without traffic or service state. It works on a handle
// alone, so both detailsOf and clientAsStored can use it, each with its own.
Result<ClientDetails> settingsOf(db::Handle& handle, ClientRecord client) {
  ClientDetails details;
  details.InboundIds = TRY(store::GetInboundIdsForRecord(handle, client.Id));
  details.ExternalLinks = TRY(store::GetExternalLinksForRecord(handle, client.Id));
  // The record is this function's own copy, so overwriting the flow changes the answer but not the
  // database.
  client.Flow = TRY(store::EffectiveFlow(handle, client.Id));
  json::object addresses;
  // Asks only about the inbounds found above, so InboundIds must be filled first. The ids become
  // texts because JSON keys can't be numbers.
  for (const auto& [id, list] :
       TRY(store::TunnelAllowedIPsByInbound(handle, client.Email, details.InboundIds)))
    addresses[std::to_string(id)] = list;
  details.TunnelAllowedIPs.Text = CompactJson(addresses);
  // Moved last: the queries above still need the record's id and email.
  details.Client = std::move(client);
  return details;
}

// Adds to the stored settings what changes as the client uses the service. The record is moved on,
// so from here its email is taken from the details.
Result<ClientDetails> detailsOf(const Services& panel, ClientRecord client) {
  db::Handle& database = panel.Storage.Database;
  ClientDetails details = TRY(settingsOf(database, std::move(client)));
  // A failed or empty traffic lookup is tolerated and shows as 0 bytes, so that the client can
  // still be opened. A failed service lookup below does fail the call.
  if (const auto traffic = store::GetActiveClientTraffics(database, {details.Client.Email}, panel.Now());
      traffic && !traffic->empty())
    details.UsedTraffic = store::UsedTraffic(traffic->front().Up, traffic->front().Down);
  // Asked for a single email, but the result is still a map by email, from which his entry is
  // taken.
  ClientService service = TRY(panel.Host.Hindrances.ServicesOf({details.Client.Email}))[details.Client.Email];
  details.IsServed = service.IsServed;
  details.Hindrances = std::move(service.Hindrances);
  return details;
}

// Gives a client's settings as text, for the routes that show or replace him. Since it starts from
// settingsOf, traffic and service state can't make two such texts differ.
Result<std::string> clientAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  ClientDetails details = TRY(settingsOf(handle, TRY(store::GetRecordByEmail(handle, emailOf(request)))));
  // The date of the change and, below, the traces of the last fetch are blanked for the same
  // purpose: unchanged settings give the same text, even if a link was fetched in between.
  details.Client.UpdatedAt = 0;
  for (ClientExternalLink& link : details.ExternalLinks) {
    link.LastFetchAt = 0;
    link.LastFetchError.clear();
  }
  return ToJson(details).Text;
}

// Keeps the order of the records and fails as a whole if one client's details can't be read. Each
// client costs several queries, so this suits the few of one subscription or Telegram user; the
// lists use addServices instead.
Result<std::vector<ClientDetails>> detailsOf(const Services& panel, std::vector<ClientRecord> clients) {
  std::vector<ClientDetails> all;
  for (ClientRecord& client : clients) all.push_back(TRY(detailsOf(panel, std::move(client))));
  return all;
}

// Completes listed clients in place, with one lookup for all of them. It takes whatever container
// the list comes in, as long as it holds store::ListedClient.
Result<void> addServices(const Services& panel, auto& clients) {
  auto services = TRY(panel.Host.Hindrances.ServicesOf(EmailsOf(clients)));
  for (store::ListedClient& client : clients) {
    // An email without an entry gets a default one. The hindrances are moved out of it, so this
    // relies on each email being listed once.
    ClientService& service = services[client.Email];
    client.IsServed = service.IsServed;
    client.Hindrances = std::move(service.Hindrances);
  }
  return {};
}

// The store supplies inbounds and traffic; whether each client is served comes from the host and
// has to be added before the answer.
Answer listClients(const Services& panel, web::Request&) {
  auto clients = TRY(store::ListClients(panel.Storage.Database, panel.Now()));
  TRY(addServices(panel, clients));
  return clients;
}

// A parameter with an empty value counts as absent.
Result<store::ClientPageParams> pageParamsOf(const web::Request& request) {
  store::ClientPageParams params;
  // The query is cut from the raw target. Without a "?" the defaults apply; with "?a=1&b=" only
  // "a" is left for ReadForm, so "b" keeps its default too.
  const std::size_t query = request.Target.find('?');
  if (query == std::string::npos) return params;
  Form form = web::ParseForm(request.Target.substr(query + 1));
  std::erase_if(form, [](const auto& pair) { return pair.second.empty(); });
  // A value that can't be read fails the request here instead of being ignored.
  TRY(ReadForm(store::ClientPageParams::Fields(), form, &params));
  return params;
}

// The store gets the online and unserved clients up front, as it can't choose a page by them
// otherwise. If a warning threshold can't be read from the settings, 0 is used and the list still
// comes.
Answer listPaged(const Services& panel, web::Request& request) {
  const store::ClientPageParams params = TRY(pageParamsOf(request));
  store::ClientPageResponse page =
      TRY(store::ListPaged(panel.Storage.Database, params,
                           {.Now = panel.Now(),
                            .ExpireDiff = panel.Storage.Settings.Get<&AllSetting::ExpireDiff>().value_or(0),
                            .TrafficDiff = panel.Storage.Settings.Get<&AllSetting::TrafficDiff>().value_or(0),
                            .Online = panel.Core.Xray.Online().GetOnlineClients(),
                            .Unserving = panel.Host.Hindrances.Unserving()}));
  // Runs after the page is chosen, so services are looked up for the clients shown and not for
  // all.
  TRY(addServices(panel, page.Items));
  return page;
}

Answer getClient(const Services& panel, web::Request& request) {
  const auto client = store::GetRecordByEmail(panel.Storage.Database, emailOf(request));
  // An unknown email is reported as an error of that parameter. Other failures, such as a lost
  // database, pass through the TRY below unchanged.
  if (!client && client.error().Is(db::NotFound)) return FailAt({"email", "unknown"}, client.error());
  return TRY(detailsOf(panel, TRY(client)));
}

Answer getBySubId(const Services& panel, web::Request& request) {
  auto clients = TRY(store::GetRecordsBySubID(panel.Storage.Database, request.Parameters.at("subId")));
  // This query returns an empty list where the one by email fails, so the "not found" error is
  // made by hand. It carries db::NotFound, as the store's own would.
  if (clients.empty()) return FailAt({"subId", "unknown"}, Error{"record not found", {&db::NotFound}});
  return TRY(detailsOf(panel, std::move(clients)));
}

Answer getByTgId(const Services& panel, web::Request& request) {
  // Fails if the parameter is no number. In contrast to getBySubId, a Telegram user without
  // clients gets an empty list and no error.
  const std::int64_t tgId = TRY(PathId(request, "tgId"));
  return TRY(detailsOf(panel, TRY(store::GetRecordsByTgID(panel.Storage.Database, tgId))));
}

Answer getTraffic(const Services& panel, web::Request& request) {
  const auto traffic =
      TRY(store::GetClientTrafficByEmail(panel.Storage.Database, emailOf(request), panel.Now()));
  // Two different cases: a failed query was already returned by TRY, while a client without
  // counters is a success with no content.
  if (!traffic) return Nothing();
  return *traffic;
}

// Reads the calendars anew on each call, so a changed setting counts from the next request.
Result<store::Calendars> readCalendars(const Services& panel) {
  return store::Calendars::Read(panel.Storage.Database, panel.Storage.Settings, panel.Now());
}

Answer previewRenewal(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ClientRenewalPreviewRequest>(request));
  // Works from the submitted values, the current time and the panel's main calendar. No stored
  // client is read, so the renewal of an unsaved form can be previewed.
  return TRY(PreviewClientRenewal(form, panel.Now(), TRY(readCalendars(panel)).Main()));
}

// Links --------------------------------------------------------------------------------------------------

Answer getSubLinks(const Services& panel, web::Request& request) {
  const std::string& subId = request.Parameters.at("subId");
  // The host by which the caller reached the panel is passed along, since links have to name a
  // server.
  return json::value_from(TRY(panel.Subscriptions.Links.GetSubLinks(GetRequestHost(panel, request), subId)));
}

Answer getClientLinks(const Services& panel, web::Request& request) {
  const std::string host = GetRequestHost(panel, request);
  return json::value_from(TRY(panel.Subscriptions.Links.GetAllClientLinks(host, emailOf(request))));
}

// Makes the link in three steps: check the id, find the public host, encrypt. Only a source that
// is too long gets an answer of its own.
Answer generateHappLink(const Services& panel, web::Request& request) {
  const auto id = PathId(request);
  // A bad id gets the same words as an unavailable link, so the route needs no BadId text.
  if (!id || *id <= 0) return Fail("happ link unavailable");
  const std::string host = TRY(panel.Subscriptions.Collector.PublicHostOf(GetRequestHost(panel, request)));
  auto link = panel.Subscriptions.Happ.Generate(request.Caller, *id, host);
  // A failure that the caller can tell by its fixed code. It must be tested before the TRY below,
  // which would turn it into an ordinary error.
  if (!link && link.error().Is(subscription::HappSourceTooLong))
    return Envelope(false, "happ_source_too_long");
  const std::string encrypted = TRY(std::move(link));
  return json::value{{"encryptedLink", encrypted}};
}

struct ExternalLinksForm {
  std::vector<store::ExternalLinkInput> ExternalLinks;

  static std::span<const Field> Fields() {
    // The list must be given, even if empty: as the call replaces all links, a forgotten field
    // would otherwise remove them.
    static constexpr Field fields[] = {
        Nested<&ExternalLinksForm::ExternalLinks>("externalLinks").Must("given")};
    return fields;
  }
};

Answer setExternalLinks(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ExternalLinksForm>(request));
  // The store's result is the whole answer; success carries no content.
  return panel.Changes.Directory.SetExternalLinksByEmail(emailOf(request), form.ExternalLinks);
}

// Changes -------------------------------------------------------------------------------------------------

// The response for a change that has not reached a node yet.
Answer nodePending() { return json::value{{"nodePending", true}}; }

// Asks what is still waiting for nodes that are away, so it has to run after the change was made.
// Before it, there would be nothing of this change to find.
Answer orPending(const Services& panel, const Ids& inboundIds) {
  return store::AnyNodePending(panel.Storage.Database, inboundIds, panel.Runtime.Router.Away())
             ? nodePending()
             : Nothing();
}

struct AddedClient {
  std::string Outcome;
  // Can be shorter than the list asked for: a client already on inbound 1 who is added to 1 and 3
  // has joined only 3.
  Ids Joined;
  bool NodePending = false;  // the change has not reached a node yet

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&AddedClient::Outcome>("outcome").Means(changes::JoinReport::OutcomeMeaning),
        Key<&AddedClient::Joined>("joined").Means("the inbounds to which he has come").ShowEmptyList(),
        Key<&AddedClient::NodePending>("nodePending").OmitEmpty(),
    };
    return fields;
  }
};

// Creates a client or lets an existing one join further inbounds. The sender decides how the input
// is treated: what people enter in the panel is cleaned, what a master sends is taken over with
// its renewals.
Answer addClient(const Services& panel, web::Request& request) {
  auto client = TRY(ReadJsonBody<ClientToAdd>(request));
  // Must be known before the client is created, because both the treatment of the input and Create
  // depend on it.
  const changes::Sender sender = TRY(SenderOf(panel, request));
  if (sender == changes::Sender::Panel) TRY(CleanInput(client.Client));
  else
    for (const auto& renewed : TRY(ReadJsonBody<store::WithToldClients>(request)).Told.Renewals)
      client.Renewals = renewed.Renewals;
  // Failures end here, so the report below is made only for a completed change.
  const auto joiner = TRY(panel.Changes.Directory.Create(client, sender, std::move(client.Named)));
  const changes::JoinReport report = ReportOf(joiner);
  // Pending is asked for all inbounds that the call named, not just for those in Joined.
  return AddedClient{.Outcome = report.Outcome,
                     .Joined = report.Joined,
                     .NodePending = store::AnyNodePending(panel.Storage.Database, client.InboundIds,
                                                          panel.Runtime.Router.Away())};
}

Ids inboundIdsOf(const web::Request& request) {
  Ids ids;
  // Parts that are no integers are skipped without an error: "1, 3,x" gives 1 and 3. A missing
  // parameter gives an empty list.
  for (const std::string& part : Split(request.Query("inboundIds"), ','))
    if (const auto id = ParseInteger(Trim(part))) ids.push_back(*id);
  return ids;
}

struct KnownClient {
  ::Client Client;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Nested<&KnownClient::Client>("client")};
    return fields;
  }
};

// Returns the date of the client's form that a master knows, or 0.
UnixMs dateKnown(const web::Request& request) {
  // A missing header and one that is no number both count as 0, which means that no date is known.
  return ParseInteger(request.GetHeader(runtime::StateHeader)).value_or(0);
}

// The first test matters: error() may only be asked for if the change failed.
bool isOvertaken(const Result<void>& done) { return !done && done.error().Is(changes::ChangedSince); }

// Sent as a bare response with status 409, so a master can tell a conflict from other failures by
// the status alone.
Answer overtaken(const Error& error) { return web::Response{.Status = 409, .Body = error.Text}; }

// Returns the client as a master knows him, if it tells. An earlier version tells only the date of his form.
Result<Client> knownClient(const Services& panel, web::Request& request) {
  // A request from the panel itself has no earlier state to compare, so it gets an empty client.
  if (TRY(SenderOf(panel, request)) == changes::Sender::Panel) return Client();
  // A body that is missing or can't be read is no failure here; it counts as a master that tells
  // nothing about the client.
  Client known = ReadJsonBody<KnownClient>(request).value_or(KnownClient()).Client;
  // The header only fills a gap. A date in the body belongs to the values sent with it and takes
  // precedence.
  if (!known.UpdatedAt) known.UpdatedAt = dateKnown(request);
  return known;
}

// The client is found by the email in the path, while the form may carry a new one. So the path's
// email is right before the change and the form's after it.
Answer updateClient(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<SentClient>(request));
  const changes::Sender sender = TRY(SenderOf(panel, request));
  // A function rather than a value, so the stored client is read only if CleanInput asks for him.
  // A master's update never needs it.
  const auto stored = [&] { return store::GetRecordByEmail(panel.Storage.Database, emailOf(request)); };
  if (sender == changes::Sender::Panel) TRY(CleanInput(form, stored));
  // Since is the date that the sender last saw. If the client was changed after it, the update can
  // be refused with ChangedSince, which keeps an older state from overwriting a newer one.
  const auto updated =
      panel.Changes.Directory.UpdateByEmail(emailOf(request), {.Client = form,
                                                               .LimitHwid = form.LimitHwid,
                                                               .InboundIds = inboundIdsOf(request),
                                                               .Sender = sender,
                                                               .Since = dateKnown(request)});
  // Comes before the TRY, which would otherwise report the conflict like any other failure.
  if (isOvertaken(updated)) return overtaken(updated.error());
  TRY(updated);
  // Looks under the form's email, because after a renaming the client is no longer stored under
  // the one in the path.
  return AnswerFor(panel, form.Email,
                   store::HasPendingNode(panel.Storage.Database, form.Email, panel.Runtime.Router.Away()));
}

Answer removeClient(const Services& panel, web::Request& request) {
  const std::string wish = request.Query("keepTraffic");
  // Any other value, including "yes", "0" and a missing parameter, deletes the counters along with
  // the client.
  const bool keepsTraffic = wish == "1" || wish == "true";  // as in the body of bulkDel
  // A master also passes the client as it knows him, so the deletion can be judged against what is
  // stored here.
  return panel.Changes.Directory.DeleteByEmail(emailOf(request), keepsTraffic,
                                               TRY(knownClient(panel, request)));
}

struct InboundIdsForm {
  Ids InboundIds;

  static std::span<const Field> Fields() {
    // The list isn't marked as required here, in contrast to that of ExternalLinksForm.
    static constexpr Field fields[] = {Key<&InboundIdsForm::InboundIds>("inboundIds")};
    return fields;
  }
};

Answer attachClient(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<InboundIdsForm>(request));
  // Must succeed before the pending state is asked for; on failure the caller gets the error and
  // no word about nodes.
  TRY(panel.Changes.Directory.AttachByEmail(emailOf(request), form.InboundIds));
  return orPending(panel, form.InboundIds);
}

Answer detachClient(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<InboundIdsForm>(request));
  // All inbounds go into one call, together with who asks and what a master knows of the client.
  // Both extra lookups can fail, and then nothing has been detached.
  const auto detached = panel.Changes.Directory.DetachByEmailMany(
      emailOf(request), form.InboundIds, TRY(SenderOf(panel, request)), TRY(knownClient(panel, request)));
  // As in updateClient, the conflict has to be picked out before TRY handles the other errors.
  if (isOvertaken(detached)) return overtaken(detached.error());
  TRY(detached);
  return orPending(panel, form.InboundIds);
}

struct RenewedAccess {
  // The only part of the renewed access that is sent back; new credentials are not in this answer.
  std::string SubID;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&RenewedAccess::SubID>("subId")};
    return fields;
  }
};

Answer renewAccess(const Services& panel, web::Request& request) {
  return RenewedAccess{TRY(panel.Changes.Directory.RenewAccessByEmail(emailOf(request)))};
}

// Addresses and devices -----------------------------------------------------------------------------------

Answer getIps(const Services& panel, web::Request& request) {
  // Without a readable GUID the addresses are still listed, but a failure to read the calendars
  // ends the call, as their time zone is needed for the result.
  return store::GetClientIpsWithNodes(panel.Storage.Database, emailOf(request),
                                      panel.Storage.Settings.GetPanelGuid().value_or(""), panel.Now(),
                                      TRY(readCalendars(panel)).Main().Zone());
}

// The current time goes along with the email, so the store doesn't read a clock itself.
Answer clearIps(const Services& panel, web::Request& request) {
  return store::ClearClientIps(panel.Storage.Database, emailOf(request), panel.Now());
}

Answer getHwids(const Services& panel, web::Request& request) {
  return TRY(panel.Changes.Devices.List(emailOf(request)));
}

Answer clearHwids(const Services& panel, web::Request& request) {
  return panel.Changes.Devices.DeleteAll(emailOf(request));
}

Answer deleteHwid(const Services& panel, web::Request& request) {
  // The device is named by both email and id. An id that is no number fails before anything is
  // deleted.
  return panel.Changes.Devices.Delete(emailOf(request), TRY(PathId(request)));
}

// For masters ---------------------------------------------------------------------------------------------

Answer getOnlines(const Services& panel, web::Request&) {
  // Taken from what the running core reports, not from the database, so this handler has no error
  // to pass on.
  return json::value_from(panel.Core.Xray.Online().GetOnlineClients());
}

Answer getOnlinesByGuid(const Services& panel, web::Request&) {
  // This panel's own GUID is handed over so that its clients can be listed under it, beside those
  // of other panels. If the GUID can't be read, the call still answers.
  return json::value_from(
      panel.Core.Xray.Online().GetOnlineClientsByGuid(panel.Storage.Settings.GetPanelGuid().value_or("")));
}

Answer getActiveInbounds(const Services& panel, web::Request&) {
  return json::value_from(
      panel.Core.Xray.Online().GetActiveInboundsByGuid(panel.Storage.Settings.GetPanelGuid().value_or("")));
}

// Builds three levels: panel, then email, then the list of addresses. A panel without clients
// still appears, with an empty object.
Answer getClientIpsByGuid(const Services& panel, web::Request&) {
  json::object panels;
  for (const auto& [guid, clients] : TRY(store::GetClientIpsByGuid(panel.Storage.Database, panel.Now()))) {
    // The reference is used only within this round, because adding the next panel may move the
    // objects.
    json::object& seen = panels[guid].emplace_object();
    // The entries are written as text and parsed again, which gives them the same field names as
    // in other answers.
    for (const auto& [email, entries] : clients) seen[email] = TRY(ParseJson(ToJson(entries).Text));
  }
  return json::value(std::move(panels));
}

Answer getLastOnline(const Services& panel, web::Request&) {
  // One object for all clients, from email to a time in milliseconds, as in {"ann":1767225600000}.
  return json::value_from(TRY(store::GetClientsLastOnline(panel.Storage.Database)));
}

Answer getNamesakes(const Services& panel, web::Request&) {
  return json::value_from(TRY(store::EmailsOfNamesakes(panel.Storage.Database)));
}

// The parts fit together: of inbounds 1 and 3 only 3 is a tunnel, so it alone has an address. Keep
// this in step with the fields of ClientDetails.
constexpr const char* clientExample =
    R"({"client":{"id":1,"email":"ann","subId":"k3j5","enable":true},"inboundIds":[1,3],"externalLinks":[],)"
    R"("usedTraffic":0,"served":true,"tunnelAllowedIPs":{"3":"10.0.0.2/32"}})";

// Spelled out in full because an update clears most of what is left out; a short example would
// invite callers to lose values.
constexpr const char* wholeClient =
    R"({"email": "anna", "subId": "k3j5x8", "enable": true, "totalGB": 53687091200, "expiryTime": 1924992000000,)"
    R"( "limitIp": 3, "limitHwid": 0, "tgId": 0, "group": "", "comment": "", "flow": "", "reset": 0,)"
    R"( "resetDay": 0, "resetWeekday": 0, "resetMax": 0, "trafficReset": "never", "trafficResetDay": 1})";

// Routes that nodes' masters may call carry the NodeSync scope. Several reads use POST and are
// marked with ChangesNothing, so a new one of that kind needs the mark as well. Routes whose
// answers contain links or access data are marked IsSecret where they create them. The routes that
// read, update or relink one client share clientAsStored, which gives the comparable text of his
// settings.
constexpr Route clientRoutes[] = {
    {.Method = "GET",
     .Pattern = "/clients/list",
     .Handler = listClients,
     .Failed = cantReadClients,
     .Summary = "List all clients with their inbounds and traffic",
     .Reply = ListShape<store::ListedClient>()},
    {.Method = "GET",
     .Pattern = "/clients/list/paged",
     .Handler = listPaged,
     .Failed = cantReadClients,
     .Summary = "Search, filter and sort the clients, a page at a time",
     .Reply = Shape<store::ClientPageResponse>(),
     .QueryRecord = KindOf<store::ClientPageParams>()},
    {.Method = "GET",
     .Pattern = "/clients/namesakes",
     .Handler = getNamesakes,
     .Failed = cantReadClients,
     .Summary = "List the emails of clients who have the same id, password or key as another on one inbound",
     .Reply = {.Example = R"(["ann","bob"])"}},
    {.Method = "GET",
     .Pattern = "/clients/get/:email",
     .Handler = getClient,
     .Failed = cantReadClients,
     .Summary = "Read a client with all that belongs to it",
     .Reply = Shape<ClientDetails>(clientExample),
     .Shows = clientAsStored},
    {.Method = "GET",
     .Pattern = "/clients/get/subId/:subId",
     .Handler = getBySubId,
     .Failed = cantReadClients,
     .Summary = "Read the clients of a subscription",
     .Reply = ListShape<ClientDetails>()},
    {.Method = "GET",
     .Pattern = "/clients/get/tgId/:tgId",
     .Handler = getByTgId,
     .Failed = cantReadClients,
     .BadId = "",
     .Summary = "Read the clients of a Telegram user",
     .Reply = ListShape<ClientDetails>()},
    {.Method = "GET",
     .Pattern = "/clients/traffic/:email",
     .Handler = getTraffic,
     .Failed = "pages.inbounds.toasts.trafficGetError",
     .Summary = "Read the traffic of a client",
     .Reply = Shape<ClientTraffic>()},
    {.Method = "GET",
     .Pattern = "/clients/subLinks/:subId",
     .Handler = getSubLinks,
     .Failed = cantReadClients,
     .Summary = "Read the share links of a subscription",
     .Reply = {.Example = R"(["vless://..."])"}},
    {.Method = "GET",
     .Pattern = "/clients/links/:email",
     .Handler = getClientLinks,
     .Failed = cantReadClients,
     .Summary = "Read the share links of a client",
     .Reply = {.Example = R"(["vless://..."])"}},
    {.Method = "POST",
     .Pattern = "/clients/happLink/:id",
     .Handler = generateHappLink,
     .Failed = WentWrong,
     .Summary = "Make an encrypted link to the subscription of a client",
     .Reply = {.Example = R"({"encryptedLink":"happ://crypt5/..."})"},
     .IsSecret = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/renewalPreview",
     .Handler = previewRenewal,
     .Summary = "Tell what the renewal of a client would do",
     .Body = Shape<ClientRenewalPreviewRequest>(),
     .Reply = Shape<ClientRenewalPreview>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/add",
     .Scopes = NodeSync,
     .Handler = addClient,
     .Succeeded = clientAdded,
     .Failed = WentWrong,
     .Summary =
         "Create a client on some inbounds. One with the same email and subId joins those that he lacks, "
         "and keeps what the call doesn't name",
     .Body = Shape<ClientCreatePayload>(R"({"client": {"email": "anna"}, "inboundIds": [1]})"),
     .Reply = Shape<AddedClient>(R"({"outcome": "created", "joined": [1]})"),
     .QueryRecord = KindOf<GroupQuery>()},
    {.Method = "POST",
     .Pattern = "/clients/update/:email",
     .Scopes = NodeSync,
     .Handler = updateClient,
     .Succeeded = clientUpdated,
     .Failed = WentWrong,
     .Summary =
         "Replace a client: most values that the call leaves out are cleared. So send all of the "
         "\"client\" that /clients/get shows, with your changes. They count on all inbounds; inboundIds "
         "are those that get the flow, tunnel keys and addresses",
     .Body = Shape<SentClient>(wholeClient),
     .Reply = Shape<ClientChange>(),
     .Query = "inboundIds",
     .QueryRecord = KindOf<GroupQuery>(),
     .Replaces = clientAsStored},
    {.Method = "POST",
     .Pattern = "/clients/del/:email",
     .Scopes = NodeSync,
     .Handler = removeClient,
     .Succeeded = clientDeleted,
     .Failed = WentWrong,
     .Summary = "Delete a client; with keepTraffic=1 his counters stay for the next one of this name",
     .Query = "keepTraffic"},
    {.Method = "POST",
     .Pattern = "/clients/:email/attach",
     .Handler = attachClient,
     .Succeeded = clientAdded,
     .Failed = WentWrong,
     .Summary = "Add a client to further inbounds",
     .Body = Shape<InboundIdsForm>()},
    {.Method = "POST",
     .Pattern = "/clients/:email/detach",
     .Scopes = NodeSync,
     .Handler = detachClient,
     .Succeeded = clientDeleted,
     .Failed = WentWrong,
     .Summary = "Take a client off some inbounds",
     .Body = Shape<InboundIdsForm>()},
    {.Method = "POST",
     .Pattern = "/clients/:email/renewAccess",
     .Handler = renewAccess,
     .Succeeded = clientUpdated,
     .Failed = WentWrong,
     .Summary = "Give a client whose link has leaked a new subscription id and new credentials",
     .Reply = Shape<RenewedAccess>(R"({"subId": "k2h7d9s4m1q8w3x5"})"),
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/clients/:email/externalLinks",
     .Handler = setExternalLinks,
     .Succeeded = clientUpdated,
     .Failed = WentWrong,
     .Summary = "Replace the links of others that a client gets",
     .Body = Shape<ExternalLinksForm>(),
     .Replaces = clientAsStored},
    {.Method = "POST",
     .Pattern = "/clients/ips/:email",
     .Handler = getIps,
     .Summary = "List the addresses from which a client was seen",
     .Reply = ListShape<store::ClientIpInfo>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/clearIps/:email",
     .Handler = clearIps,
     .Succeeded = cleared,
     .Failed = notCleared,
     .Summary = "Forget the addresses of a client"},
    {.Method = "POST",
     .Pattern = "/clients/hwids/:email",
     .Handler = getHwids,
     .Summary = "List the devices of a client",
     .Reply = ListShape<store::DeviceInfo>(),
     .ChangesNothing = true},
    {.Method = "DELETE",
     .Pattern = "/clients/hwids/:email",
     .Handler = clearHwids,
     .Succeeded = cleared,
     .Failed = notCleared,
     .Summary = "Forget the devices of a client"},
    {.Method = "DELETE",
     .Pattern = "/clients/hwids/:email/:id",
     .Handler = deleteHwid,
     .Succeeded = "pages.clients.hwidDeleted",
     .Failed = WentWrong,
     .Summary = "Forget a device of a client"},
    {.Method = "POST",
     .Pattern = "/clients/onlines",
     .Scopes = NodeSync,
     .Handler = getOnlines,
     .Summary = "List the clients that are online",
     .Reply = {.Example = R"(["ann"])"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/onlinesByGuid",
     .Scopes = NodeSync,
     .Handler = getOnlinesByGuid,
     .Summary = "List the clients that are online, by panel",
     .Reply = {.Example = R"({"GUID":["ann"]})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/clientIpsByGuid",
     .Scopes = NodeSync,
     .Handler = getClientIpsByGuid,
     .Summary = "List the addresses of the clients, by panel",
     .Reply = {.Example = R"({"GUID":{"ann":[{"ip":"192.0.2.1","timestamp":1767225600}]}})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/activeInbounds",
     .Scopes = NodeSync,
     .Handler = getActiveInbounds,
     .Summary = "List the inbounds that carry traffic, by panel",
     .Reply = {.Example = R"({"GUID":["inbound-443"]})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/clients/lastOnline",
     .Scopes = NodeSync,
     .Handler = getLastOnline,
     .Summary = "Read when each client was online last",
     .Reply = {.Example = R"({"ann":1767225600000})"},
     .ChangesNothing = true},
};

}  // namespace

// The span points to the constant table above, which exists for the whole run of the program.
std::span<const Route> ClientRoutes() { return clientRoutes; }

}  // namespace api
