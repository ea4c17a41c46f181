// Host groups: further addresses under which subscriptions offer inbounds.
#include "api/frame/clean_input.h"
#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "store/inbounds/host_groups.h"
#include "wiring/changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr const char* cantList = "pages.hosts.toasts.list";
constexpr const char* hostAdded = "pages.hosts.toasts.add";
constexpr const char* hostUpdated = "pages.hosts.toasts.update";
constexpr const char* hostDeleted = "pages.hosts.toasts.delete";

struct ChosenHosts {
  std::vector<std::string> Ids;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ChosenHosts::Ids>("ids")};
    return fields;
  }
};

struct BulkEnableForm {
  std::vector<std::string> Ids;
  bool Enable = false;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&BulkEnableForm::Ids>("ids"),
                                       Key<&BulkEnableForm::Enable>("enable").Must("given")};
    return fields;
  }
};

const std::string& groupIdOf(const web::Request& request) { return request.Parameters.at("groupId"); }

Answer listHosts(const Services& panel, web::Request&) {
  return TRY(store::GetHostGroups(panel.Storage.Database));
}

Answer listRows(const Services& panel, web::Request&) {
  return TRY(store::GetRawHosts(panel.Storage.Database));
}

Answer getHost(const Services& panel, web::Request& request) {
  return TRY(store::GetHostGroup(panel.Storage.Database, groupIdOf(request)));
}

Result<std::string> hostAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  return ToJson(TRY(store::GetHostGroup(handle, groupIdOf(request)))).Text;
}

Result<std::string> orderAsStored(const Services&, db::Handle& handle, const web::Request&) {
  std::string order;
  for (const HostGroup& group : TRY(store::GetHostGroups(handle))) order += group.GroupId + '\n';
  return order;
}

Answer listByInbound(const Services& panel, web::Request& request) {
  const std::int64_t inboundId = TRY(PathId(request, "inboundId"));
  const auto groups = TRY(store::GetHostGroupsByInbound(panel.Storage.Database, inboundId));
  if (groups.empty()) return Nothing();
  return groups;
}

Answer listTags(const Services& panel, web::Request&) {
  return json::value_from(TRY(store::GetAllHostTags(panel.Storage.Database)));
}

Answer addHost(const Services& panel, web::Request& request) {
  auto group = TRY(ReadJsonBody<HostGroup>(request));
  TRY(CleanInput(group));
  return TRY(panel.Changes.Hosts.AddHostGroup(group));
}

Answer updateHost(const Services& panel, web::Request& request) {
  auto group = TRY(ReadJsonBody<HostGroup>(request));
  const auto stored = [&] { return store::GetHostGroup(panel.Storage.Database, groupIdOf(request)); };
  TRY(CleanInput(group, stored));
  return TRY(panel.Changes.Hosts.UpdateHostGroup(groupIdOf(request), group));
}

Answer removeHost(const Services& panel, web::Request& request) {
  return panel.Changes.Hosts.DeleteHostGroups({groupIdOf(request)});
}

Answer switchHost(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<EnableForm>(request));
  return panel.Changes.Hosts.SetHostGroupsEnable({groupIdOf(request)}, form.Enable);
}

Answer reorder(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ChosenHosts>(request));
  return panel.Changes.Hosts.ReorderHostGroups(form.Ids);
}

Answer setEnableOfMany(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<BulkEnableForm>(request));
  return panel.Changes.Hosts.SetHostGroupsEnable(form.Ids, form.Enable);
}

Answer removeHosts(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<ChosenHosts>(request));
  return panel.Changes.Hosts.DeleteHostGroups(form.Ids);
}

constexpr JsonShape groupShape =
    Shape<HostGroup>(R"({"remark":"CDN","inboundIds":[1],"hosts":["cdn.example.com"],"port":443})");

constexpr Route hostRoutes[] = {
    {.Method = "GET",
     .Pattern = "/hosts/list",
     .Scopes = NodeSync,
     .Handler = listHosts,
     .Failed = cantList,
     .Summary = "List the host groups; their state is that of their order",
     .Reply = ListShape<HostGroup>(),
     .Shows = orderAsStored},
    {.Method = "GET",
     .Pattern = "/hosts/raw",
     .Handler = listRows,
     .Failed = cantList,
     .Summary = "List the single hosts, by whose ids clients are bound to them",
     .Reply = ListShape<Host>()},
    {.Method = "GET",
     .Pattern = "/hosts/get/:groupId",
     .Handler = getHost,
     .Failed = "pages.hosts.toasts.obtain",
     .Summary = "Read a host group",
     .Reply = Shape<HostGroup>(),
     .Shows = hostAsStored},
    {.Method = "GET",
     .Pattern = "/hosts/byInbound/:inboundId",
     .Handler = listByInbound,
     .Failed = cantList,
     .BadId = "",
     .Summary = "List the host groups of an inbound; null if it has none",
     .Reply = ListShape<HostGroup>()},
    {.Method = "GET",
     .Pattern = "/hosts/tags",
     .Handler = listTags,
     .Failed = cantList,
     .Summary = "List the tags of all hosts",
     .Reply = {.Example = R"(["cdn"])"}},
    {.Method = "POST",
     .Pattern = "/hosts/add",
     .Handler = addHost,
     .Succeeded = hostAdded,
     .Failed = hostAdded,
     .Summary = "Create a host group: one host for each address and inbound",
     .Body = groupShape,
     .Reply = ListShape<Host>(),
     .ListsIssues = true},
    {.Method = "POST",
     .Pattern = "/hosts/update/:groupId",
     .Handler = updateHost,
     .Succeeded = hostUpdated,
     .Failed = hostUpdated,
     .Summary = "Replace a host group; its hosts keep their ids where they can",
     .Body = groupShape,
     .Reply = ListShape<Host>(),
     .ListsIssues = true,
     .Replaces = hostAsStored},
    {.Method = "POST",
     .Pattern = "/hosts/del/:groupId",
     .Handler = removeHost,
     .Succeeded = hostDeleted,
     .Failed = hostDeleted,
     .Summary = "Delete a host group"},
    {.Method = "POST",
     .Pattern = "/hosts/setEnable/:groupId",
     .Handler = switchHost,
     .Succeeded = hostUpdated,
     .Failed = hostUpdated,
     .Summary = "Switch a host group on or off",
     .Body = Shape<EnableForm>()},
    {.Method = "POST",
     .Pattern = "/hosts/reorder",
     .Handler = reorder,
     .Succeeded = hostUpdated,
     .Failed = hostUpdated,
     .Summary = "Put these host groups first, in this order",
     .Body = Shape<ChosenHosts>(),
     .Replaces = orderAsStored},
    {.Method = "POST",
     .Pattern = "/hosts/bulk/add",
     .Handler = addHost,
     .Succeeded = hostAdded,
     .Failed = hostAdded,
     .Summary = "The same as /hosts/add",
     .Body = groupShape,
     .Reply = ListShape<Host>(),
     .ListsIssues = true},
    {.Method = "POST",
     .Pattern = "/hosts/bulk/setEnable",
     .Handler = setEnableOfMany,
     .Succeeded = hostUpdated,
     .Failed = hostUpdated,
     .Summary = "Switch several host groups on or off",
     .Body = Shape<BulkEnableForm>()},
    {.Method = "POST",
     .Pattern = "/hosts/bulk/del",
     .Handler = removeHosts,
     .Succeeded = hostDeleted,
     .Failed = hostDeleted,
     .Summary = "Delete several host groups",
     .Body = Shape<ChosenHosts>()},
};

}  // namespace

std::span<const Route> HostRoutes() { return hostRoutes; }

}  // namespace api
