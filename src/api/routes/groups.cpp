// Groups of clients.
#include "store/clients/groups.h"

#include "api/frame/client_ids.h"
#include "api/routes/tables.h"
#include "store/traffic/group_totals.h"
#include "wiring/changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

struct NameForm {
  std::string Name;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&NameForm::Name>("name")};
    return fields;
  }
};

json::value affected(std::int64_t clients) { return {{"affected", clients}}; }

Answer listGroups(const Services& panel, web::Request&) {
  return TRY(store::ListGroups(panel.Storage.Database));
}

Answer getEmails(const Services& panel, web::Request& request) {
  return json::value_from(TRY(store::EmailsByGroup(panel.Storage.Database, request.Parameters.at("name"))));
}

Answer createGroup(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  TRY(panel.Changes.Groups.CreateGroup(form.Name));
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
  return affected(TRY(panel.Changes.Groups.RenameGroup(form.OldName, form.NewName)));
}

Answer removeGroup(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  return affected(TRY(panel.Changes.Groups.DeleteGroup(form.Name)));
}

Answer resetGroupTraffic(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NameForm>(request));
  TRY(panel.Changes.Groups.ResetGroupTraffic(form.Name));
  return form;
}

struct MembersForm : EmailsForm {
  std::string Group;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&MembersForm::Emails>("emails"),
                                       Key<&MembersForm::ClientIds>("ids").Means(IdsMeaning),
                                       Key<&MembersForm::Group>("group")};
    return fields;
  }
};

Answer addMembers(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<MembersForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return affected(TRY(panel.Changes.Groups.AddToGroup(form.Emails, form.Group)));
}

Answer removeMembers(const Services& panel, web::Request& request) {
  auto form = TRY(ReadJsonBody<EmailsForm>(request));
  const store::Condition areMeant(TRY(FollowClients(panel, form.Emails, form.ClientIds)));
  return affected(TRY(panel.Changes.Groups.RemoveFromGroup(form.Emails)));
}

constexpr JsonShape affectedShape = {.Example = R"({"affected":2})"};

constexpr Route groupRoutes[] = {
    {.Method = "GET",
     .Pattern = "/clients/groups",
     .Handler = listGroups,
     .Failed = WentWrong,
     .Summary = "List the groups with their traffic",
     .Reply = ListShape<store::GroupSummary>()},
    {.Method = "GET",
     .Pattern = "/clients/groups/:name/emails",
     .Handler = getEmails,
     .Failed = WentWrong,
     .Summary = "List the members of a group",
     .Reply = {.Example = R"(["ann"])"}},
    {.Method = "POST",
     .Pattern = "/clients/groups/create",
     .Handler = createGroup,
     .Failed = WentWrong,
     .Summary = "Create a group",
     .Body = Shape<NameForm>(),
     .Reply = Shape<NameForm>()},
    {.Method = "POST",
     .Pattern = "/clients/groups/rename",
     .Handler = rename,
     .Failed = WentWrong,
     .Summary = "Rename a group",
     .Body = Shape<RenameForm>(),
     .Reply = affectedShape},
    {.Method = "POST",
     .Pattern = "/clients/groups/delete",
     .Handler = removeGroup,
     .Failed = WentWrong,
     .Summary = "Delete a group; its members stay",
     .Body = Shape<NameForm>(),
     .Reply = affectedShape},
    {.Method = "POST",
     .Pattern = "/clients/groups/resetTraffic",
     .Handler = resetGroupTraffic,
     .Failed = WentWrong,
     .Summary = "Let the traffic of a group begin at zero",
     .Body = Shape<NameForm>(),
     .Reply = Shape<NameForm>()},
    {.Method = "POST",
     .Pattern = "/clients/groups/bulkAdd",
     .Handler = addMembers,
     .Failed = WentWrong,
     .Summary = "Put clients into a group",
     .Body = Shape<MembersForm>(),
     .Reply = affectedShape,
     .QueryRecord = KindOf<GroupQuery>()},
    {.Method = "POST",
     .Pattern = "/clients/groups/bulkRemove",
     .Handler = removeMembers,
     .Failed = WentWrong,
     .Summary = "Take clients out of their groups",
     .Body = Shape<EmailsForm>(),
     .Reply = affectedShape},
};

}  // namespace

std::span<const Route> GroupRoutes() { return groupRoutes; }

}  // namespace api
