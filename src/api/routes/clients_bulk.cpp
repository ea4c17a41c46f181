// Many clients at once, and their traffic.
#include "api/frame/clean_input.h"
#include "api/frame/client_change.h"
#include "api/frame/client_ids.h"
#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "model/meanings.h"
#include "wiring/changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

using Ids = std::vector<std::int64_t>;

// These handlers change, create, delete, move and reset many clients per request, and the route
// table at the end ties each to its path. Most read a form, let FollowClients settle which clients
// are meant, and call a bulk change with the form's emails. The condition that FollowClients
// returns stays in a local until the handler returns, so it covers the whole change. A step that
// fails ends the handler early with its error, so the steps that change anything come last.
// Deletions without a body answer with a small object made here, such as {"deleted":2}.
json::value counted(const char* what, std::int64_t count) { return {{what, count}}; }

// Changes -------------------------------------------------------------------------------------------------

struct AdjustForm : changes::BulkAdjustment {
  std::vector<std::string> Emails;
  // Reaches only FollowClients; the change itself is called with Emails alone.
  Ids ClientIds;

  // The table is static, so the span that is returned stays valid after the call.
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&AdjustForm::Emails>("emails"),
        Key<&AdjustForm::ClientIds>("ids").Means(IdsMeaning),
        Key<&AdjustForm::AddDays>("addDays").Means(
            "moves the end, also one that has passed; may be negative"),
        Key<&AdjustForm::FromNow>("fromNow").Means("added days count from now for whoever has ended"),
        Key<&AdjustForm::AddBytes>("addBytes").Means("may be negative"),
        Key<&AdjustForm::Flow>("flow").Means("none removes it; empty: stays"),
        Key<&AdjustForm::LimitHwid>("limitHwid"),
        Key<&AdjustForm::AdTag>("adTag").Means("none removes it; empty: stays"),
    };
    return fields;
  }
};

// The form isn't const since FollowClients is given its lists before BulkAdjust gets Emails.
// Calling them the other way round would run the change without regard to the ids.
Answer adjust(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<AdjustForm>(request));
  // Has a name so that it lives until the return below is done; an unnamed temporary would end at
  // this semicolon, before the change runs. The same holds in the other handlers with this line.
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return TRY(panel.Changes.BulkClients.BulkAdjust(form.Emails, form));
}

// One body for two routes: the template argument is fixed in the route table, so setEnable<true>
// and setEnable<false> are two plain functions with the signature that a handler needs. The
// request can't choose the direction, only the path can.
template <bool enable>
Answer setEnable(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<EmailsForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return TRY(panel.Changes.BulkClients.BulkSetEnable(form.Emails, enable));
}

struct DeleteForm : EmailsForm {
  // Starts as false, so keeping the traffic has to be asked for.
  bool KeepTraffic = false;

  // Hides the function of the base instead of adding to it, which is why the inherited emails and
  // ids are listed again. A key left out here would be unknown to this form even though the member
  // exists.
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&DeleteForm::Emails>("emails"),
                                       Key<&DeleteForm::ClientIds>("ids").Means(IdsMeaning),
                                       Key<&DeleteForm::KeepTraffic>("keepTraffic")};
    return fields;
  }
};

// KeepTraffic goes along as it was read; what happens to the counters is decided within
// BulkDelete, not here.
Answer removeClients(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<DeleteForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return TRY(panel.Changes.BulkClients.BulkDelete(form.Emails, form.KeepTraffic));
}

// The body is a bare list, not an object with keys, so there is no form: the text is read, checked
// and parsed step by step. Nobody has to be looked up either, as the clients come with the
// request.
Answer createClients(const Services& panel, web::Request& request) {
  TRY(request.ReadBody());
  // Has to follow ReadBody, which provides the text, and precede the parsing, so that a refused
  // text never gets to it.
  TRY(CheckBodyText(request.Body));
  auto clients = TRY(ListFromJson<ClientToAdd>(request.Body));
  // Goes by reference, so whatever CleanInput alters stays in the list. All are cleaned before
  // BulkCreate is called: if the second of three is refused, the first isn't created either.
  for (ClientToAdd& client : clients) TRY(CleanInput(client.Client));
  // The list is given away here and must not be used afterwards.
  return TRY(panel.Changes.BulkClients.BulkCreate(std::move(clients)));
}

// Serves attaching and detaching alike, since both need the same two things: clients and inbounds.
// A key added for one of them appears in the other's body as well.
struct AttachForm : EmailsForm {
  Ids InboundIds;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&AttachForm::Emails>("emails"),
                                       Key<&AttachForm::ClientIds>("ids").Means(IdsMeaning),
                                       Key<&AttachForm::InboundIds>("inboundIds")};
    return fields;
  }
};

Answer attachClients(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<AttachForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return TRY(panel.Changes.BulkClients.BulkAttach(form.Emails, form.InboundIds));
}

// Differs from attachClients only in the last call.
Answer detachClients(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<AttachForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return TRY(panel.Changes.BulkClients.BulkDetach(form.Emails, form.InboundIds));
}

// Takes nothing from the request: which clients go is found out by DelDepleted, and only their
// number comes back.
Answer deleteDepleted(const Services& panel, web::Request&) {
  return counted("deleted", TRY(panel.Changes.BulkClients.DelDepleted()));
}

Answer deleteOrphans(const Services& panel, web::Request&) {
  return counted("deleted", TRY(panel.Changes.ClientTransfer.DeleteOrphans()));
}

// To and from other panels --------------------------------------------------------------------------------

Answer exportAll(const Services& panel, web::Request&) {
  return TRY(panel.Changes.ClientTransfer.ExportAll());
}

// Data is a text that itself holds a JSON list, so the body is parsed twice: first the form, then
// the text within it. An example is {"data":"[]","inboundIds":[1],"preview":true}.
struct ClientImportForm {
  std::string Data;
  Ids InboundIds;  // for clients whose inbounds this panel doesn't have
  bool Preview = false;  // only tell what would become of them

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ClientImportForm::Data>("data"),
                                       Key<&ClientImportForm::InboundIds>("inboundIds"),
                                       Key<&ClientImportForm::Preview>("preview")};
    return fields;
  }
};

Answer importClients(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ClientImportForm>(request));
  // A text that can't be read as a list of exported clients ends the request here, for the preview
  // as well as for the import.
  const auto clients = TRY(ListFromJson<ExportedClient>(form.Data));
  // Gets the same clients and inbounds as the real import and returns before it, so a preview
  // never reaches ImportClients.
  if (form.Preview) return TRY(panel.Changes.ClientTransfer.PreviewImport(clients, form.InboundIds));
  return TRY(panel.Changes.ClientTransfer.ImportClients(clients, form.InboundIds));
}

// Traffic -------------------------------------------------------------------------------------------------

struct ResetResult {
  std::int64_t Affected = 0;
  // Left out of the answer when empty, so a reader has to take a missing stillOff as nobody.
  std::vector<changes::StillOffClient> StillOff;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ResetResult::Affected>("affected"),
        Nested<&ResetResult::StillOff>("stillOff").Means(changes::StillOffClient::Meaning).OmitEmpty()};
    return fields;
  }
};

Answer resetTraffics(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<EmailsForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  // Kept in a statement of its own so that the reset is over before the line below looks for
  // clients that are still off. Looking first would report the state before the reset.
  const std::int64_t affected = TRY(panel.Changes.ClientResets.BulkResetTraffic(form.Emails));
  return ResetResult{affected, changes::FindStillOff(panel.Storage.Database, form.Emails, panel.Now())};
}

Answer resetAllClientTraffics(const Services& panel, web::Request&) {
  // Handed on as it comes, success or failure, as there is nothing to add to it.
  return panel.Changes.ClientResets.ResetAllTraffics();
}

Answer resetClientTraffic(const Services& panel, web::Request& request) {
  // The name has to match :email in the route's pattern; at() throws for a name that isn't there.
  const std::string& email = request.Parameters.at("email");
  TRY(panel.Changes.ClientResets.ResetTrafficByEmail(email));
  // Asked for after the reset, so that the answer can't describe the client as it was before.
  return AnswerFor(panel, email);
}

// Both are optional so that a counter that wasn't sent can be told from one sent as 0. With
// {"upload":0}, Upload holds 0 and Download holds nothing.
struct TrafficForm {
  std::optional<std::int64_t> Upload;
  std::optional<std::int64_t> Download;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&TrafficForm::Upload>("upload").Means(InBytes),
                                       Key<&TrafficForm::Download>("download").Means(InBytes)};
    return fields;
  }
};

Answer setTraffic(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<TrafficForm>(request));
  // Tests whether a value is there, not whether it is zero: {"upload":0} passes, {} is refused.
  // One of the two is enough.
  if (!form.Upload && !form.Download)
    return FailAt({"upload", "required"}, "upload and download are missing");
  return panel.Changes.ClientResets.UpdateClientTrafficByEmail(request.Parameters.at("email"), form.Upload,
                                                               form.Download);
}

// Each entry joins a path to its handler and describes body and reply. The shapes are written by
// hand beside the handlers, so a handler that reads another form or returns another result needs
// its entry changed too. For bulkCreate the described type is ClientCreatePayload while the
// handler parses ClientToAdd, so these two have to be kept in step.
constexpr Route bulkClientRoutes[] = {
    {.Method = "POST",
     .Pattern = "/clients/bulkAdjust",
     .Handler = adjust,
     .Failed = WentWrong,
     .Summary = "Give clients more or less time and traffic, another flow, ad tag or device limit",
     .Body = Shape<AdjustForm>(),
     .Reply = Shape<changes::BulkAdjustResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkEnable",
     .Handler = setEnable<true>,
     .Failed = WentWrong,
     .Summary = "Switch clients on",
     .Body = Shape<EmailsForm>(),
     .Reply = Shape<changes::BulkSetEnableResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkDisable",
     .Handler = setEnable<false>,
     .Failed = WentWrong,
     .Summary = "Switch clients off. An automatic renewal switches them on again",
     .Body = Shape<EmailsForm>(),
     .Reply = Shape<changes::BulkSetEnableResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkDel",
     .Handler = removeClients,
     .Failed = WentWrong,
     .Summary = "Delete clients",
     .Body = Shape<DeleteForm>(),
     .Reply = Shape<changes::BulkDeleteResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkCreate",
     .Handler = createClients,
     .Failed = WentWrong,
     .Summary =
         "Create many clients. Those who exist join the inbounds that they lack; \"clients\" tells what "
         "was done with each",
     .Body = ListShape<ClientCreatePayload>(R"([{"client": {"email": "ben"}, "inboundIds": [1]}])"),
     .Reply = Shape<changes::BulkCreateResult>(),
     .QueryRecord = KindOf<GroupQuery>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkAttach",
     .Handler = attachClients,
     .Failed = WentWrong,
     .Summary = "Add clients to further inbounds",
     .Body = Shape<AttachForm>(),
     .Reply = Shape<changes::BulkAttachResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkDetach",
     .Handler = detachClients,
     .Failed = WentWrong,
     .Summary = "Take clients off inbounds",
     .Body = Shape<AttachForm>(),
     .Reply = Shape<changes::BulkDetachResult>()},
    {.Method = "POST",
     .Pattern = "/clients/bulkResetTraffic",
     .Scopes = NodeSync,
     .Handler = resetTraffics,
     .Failed = WentWrong,
     .Summary = "Set the counters of clients to zero",
     .Body = Shape<EmailsForm>(),
     .Reply = Shape<ResetResult>()},
    {.Method = "POST",
     .Pattern = "/clients/delDepleted",
     .Handler = deleteDepleted,
     .Failed = WentWrong,
     .Summary = "Delete clients that are out of traffic or time and don't renew themselves",
     .Reply = {.Example = R"({"deleted":2})"}},
    {.Method = "POST",
     .Pattern = "/clients/delOrphans",
     .Handler = deleteOrphans,
     .Failed = WentWrong,
     .Summary = "Delete clients without inbounds",
     .Reply = {.Example = R"({"deleted":2})"}},
    {.Method = "GET",
     .Pattern = "/clients/export",
     .Handler = exportAll,
     .Failed = WentWrong,
     .Summary = "Read all clients in the form that can be imported",
     .Reply = ListShape<ExportedClient>()},
    {.Method = "POST",
     .Pattern = "/clients/import",
     .Handler = importClients,
     .Failed = WentWrong,
     .Summary =
         "Create clients from an export, which is sent as text; those that exist stay as they are, and "
         "those whose inbounds aren't here come to the given ones",
     .Body = Shape<ClientImportForm>(),
     .Reply = Shape<changes::ImportResult>()},
    {.Method = "POST",
     .Pattern = "/clients/resetAllTraffics",
     .Handler = resetAllClientTraffics,
     .Succeeded = "pages.inbounds.toasts.resetAllClientTrafficSuccess",
     .Failed = WentWrong,
     .Summary = "Set the counters of all clients to zero"},
    {.Method = "POST",
     .Pattern = "/clients/resetTraffic/:email",
     .Scopes = NodeSync,
     .Handler = resetClientTraffic,
     .Succeeded = "pages.inbounds.toasts.resetInboundClientTrafficSuccess",
     .Failed = WentWrong,
     .Summary = "Set the counters of a client to zero",
     .Reply = Shape<ClientChange>()},
    {.Method = "POST",
     .Pattern = "/clients/updateTraffic/:email",
     .Handler = setTraffic,
     .Succeeded = "pages.inbounds.toasts.inboundClientUpdateSuccess",
     .Failed = WentWrong,
     .Summary = "Set the counters of a client; one that is missing stays",
     .Body = Shape<TrafficForm>()},
};

}  // namespace

// The only way to the table from outside, as the rest sits in an unnamed namespace. The table is
// static, so the span stays valid for as long as the program runs.
std::span<const Route> BulkClientRoutes() { return bulkClientRoutes; }

}  // namespace api
