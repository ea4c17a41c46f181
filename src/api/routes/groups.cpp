// Groups of clients.
#include "store/clients/groups.h"

#include "api/routes/clients.h"
#include "api/routes/tables.h"
#include "base/text.h"
#include "core/service.h"
#include "store/traffic/group_totals.h"

namespace api {
namespace {

constexpr const char* wentWrong = "somethingWentWrong";

struct NameForm {
  std::string Name;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&NameForm::Name>("name")};
    return fields;
  }
};

// One write, after which the pages fetch the clients again.
template <class Body>
auto change(const Services& panel, const Body& body) {
  return TellPages(panel, panel.Writer.Run(body));
}

json::value affected(std::int64_t clients) { return {{"affected", clients}}; }

Answer list(const Services& panel, web::Request&) { return TRY(store::ListGroups(panel.Database)); }

Answer getEmails(const Services& panel, web::Request& request) {
  return json::value_from(TRY(store::EmailsByGroup(panel.Database, request.Parameters.at("name"))));
}

Answer create(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  TRY(change(panel, [&](store::Write& write) { return store::CreateGroup(write, form.Name); }));
  return form;
}

struct RenameForm {
  std::string OldName;
  std::string NewName;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&RenameForm::OldName>("oldName"),
                                       Key<&RenameForm::NewName>("newName")};
    return fields;
  }
};

Answer rename(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<RenameForm>(request));
  const std::int64_t clients = TRY(change(
      panel, [&](store::Write& write) { return store::RenameGroup(write, form.OldName, form.NewName); }));
  panel.Xray.SetToNeedRestart();
  return affected(clients);
}

Answer remove(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  const std::int64_t clients =
      TRY(change(panel, [&](store::Write& write) { return store::DeleteGroup(write, form.Name); }));
  panel.Xray.SetToNeedRestart();
  return affected(clients);
}

Answer resetTraffic(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  TRY(change(panel, [&](store::Write& write) { return store::ResetGroupTraffic(write, form.Name); }));
  return form;
}

struct MembersForm {
  std::vector<std::string> Emails;
  std::string Group;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&MembersForm::Emails>("emails"),
                                       Key<&MembersForm::Group>("group")};
    return fields;
  }
};

Answer addMembers(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<MembersForm>(request));
  if (Trim(form.Group).empty()) return Fail("group name is required\n");
  return affected(TRY(
      change(panel, [&](store::Write& write) { return store::AddToGroup(write, form.Emails, form.Group); })));
}

Answer removeMembers(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<MembersForm>(request));
  const std::int64_t clients =
      TRY(change(panel, [&](store::Write& write) { return store::RemoveFromGroup(write, form.Emails); }));
  panel.Xray.SetToNeedRestart();
  return affected(clients);
}

constexpr JsonShape affectedShape = {.Example = R"({"affected":2})"};

constexpr Route routes[] = {
    {.Method = "GET",
     .Pattern = "/clients/groups",
     .Handler = list,
     .Failed = wentWrong,
     .Summary = "List the groups with their traffic",
     .Reply = ListShape<store::GroupSummary>()},
    {.Method = "GET",
     .Pattern = "/clients/groups/:name/emails",
     .Handler = getEmails,
     .Failed = wentWrong,
     .Summary = "List the members of a group",
     .Reply = {.Example = R"(["ann"])"}},
    {.Method = "POST",
     .Pattern = "/clients/groups/create",
     .Handler = create,
     .Failed = wentWrong,
     .Summary = "Create a group",
     .Body = Shape<NameForm>(),
     .Reply = Shape<NameForm>()},
    {.Method = "POST",
     .Pattern = "/clients/groups/rename",
     .Handler = rename,
     .Failed = wentWrong,
     .Summary = "Rename a group",
     .Body = Shape<RenameForm>(),
     .Reply = affectedShape},
    {.Method = "POST",
     .Pattern = "/clients/groups/delete",
     .Handler = remove,
     .Failed = wentWrong,
     .Summary = "Delete a group; its members stay",
     .Body = Shape<NameForm>(),
     .Reply = affectedShape},
    {.Method = "POST",
     .Pattern = "/clients/groups/resetTraffic",
     .Handler = resetTraffic,
     .Failed = wentWrong,
     .Summary = "Let the traffic of a group begin at zero",
     .Body = Shape<NameForm>(),
     .Reply = Shape<NameForm>()},
    {.Method = "POST",
     .Pattern = "/clients/groups/bulkAdd",
     .Handler = addMembers,
     .Failed = wentWrong,
     .Summary = "Put clients into a group",
     .Body = Shape<MembersForm>(),
     .Reply = affectedShape},
    {.Method = "POST",
     .Pattern = "/clients/groups/bulkRemove",
     .Handler = removeMembers,
     .Failed = wentWrong,
     .Summary = "Take clients out of their groups",
     .Body = Shape<MembersForm>(),
     .Reply = affectedShape},
};

}  // namespace

std::span<const Route> GroupRoutes() { return routes; }

}  // namespace api
