/*
 * Collects the names in a request's query and body that the route doesn't declare. Search splits
 * JSON objects level by level and compares their members with a cached table of the record's
 * fields, ignoring case. A record inside a record extends the dotted path, while the elements of a
 * list share the path of the list. Query and body add to one sorted set, so a name found twice is
 * told once.
 */
#include "api/frame/ignored.h"

#include <set>
#include <unordered_map>

#include "base/text/text.h"
#include "model/clients/payload.h"
#include "model/clients/rows.h"
#include "nodes/request.h"
#include "store/clients/external_links.h"
#include "store/panel/settings_page.h"
#include "store/views/inbound_lists.h"
#include "web/multipart.h"

namespace api {
namespace {

constexpr std::size_t mostTold = 100;

// Records that requests send, and those as which answers show them.
constexpr std::pair<RecordKind, RecordKind> shownAs[] = {
    {KindOf<SentClient>(), KindOf<ClientRecord>()},
    {KindOf<Inbound>(), KindOf<store::BareInbound>()},
    {KindOf<nodes::NodeMutationRequest>(), KindOf<Node>()},
    {KindOf<store::ExternalLinkInput>(), KindOf<ClientExternalLink>()},
    {KindOf<store::SettingsForm>(), KindOf<store::SettingsView>()},
};

class Search {
 public:
  std::set<std::string> Found;

  // `path` stands in front of what is found, such as "client.".
  void InJson(const RecordKind& kind, std::string_view text, const std::string& path = "") {
    if (!text.starts_with('[')) return inObject(kind, text, path);
    for (const std::string_view element : SplitJsonArray(text).value_or(std::vector<std::string_view>()))
      inObject(kind, element, path);
  }

  void InForm(const RecordKind& kind, const Form& form) {
    for (const auto& [name, value] : form)
      if (name != "_csrf" && !membersOf(kind).contains(LowerAscii(name))) note(name);
  }

  void InBody(const RecordKind& kind, std::string_view body) {
    // A blank body gives npos here, which std::min turns into its length; the empty rest then
    // passes as a form without fields.
    body.remove_prefix(std::min(body.find_first_not_of(" \t\r\n"), body.size()));
    if (body.starts_with('{') || body.starts_with('[')) InJson(kind, body);
    else InForm(kind, web::ParseForm(body));
  }

  void InQuery(const Route& route, const web::Request& request) {
    // The 1 skips the question mark: for "/a?x=1" the start is 3. Without a query the sum is
    // beyond the end, where substr would throw, so it is cut back to the length.
    const std::size_t start = std::min(request.Path().size() + 1, request.Target.size());
    for (const auto& [name, value] : web::ParseForm(std::string_view(request.Target).substr(start)))
      if (!isInQuery(route, name)) note(name);
  }

 private:
  // By their names in lower case; those that are no records have no fields.
  using Members = std::unordered_map<std::string, RecordKind>;

  // Fills the table on first use. The sent record goes in first, so its field wins over one of the
  // same name in the shown record. inObject keeps the returned reference while deeper calls add
  // tables, which works because an unordered_map doesn't move its elements when it grows.
  const Members& membersOf(const RecordKind& kind) {
    const auto [entry, isNew] = known_.try_emplace(kind.Name);
    if (!isNew) return entry->second;
    const auto add = [&members = entry->second](const RecordKind& record) {
      for (const Field& field : record.Fields())
        if (field.Json) members.try_emplace(LowerAscii(field.Json), field.Inner);
    };
    add(kind);
    for (const auto& [sent, shown] : shownAs)
      if (sent.Name == kind.Name) add(shown);
    return entry->second;
  }

  bool isInQuery(const Route& route, const std::string& name) {
    if (name == "id") return std::string_view(route.Pattern).contains(":email");  // see FollowClient
    if (name == "state") return route.Replaces;
    const std::vector<std::string> names = Split(route.Query, ' ');
    return std::ranges::count(names, name) ||
           (route.QueryRecord.Fields && membersOf(route.QueryRecord).contains(LowerAscii(name)));
  }

  void inObject(const RecordKind& kind, std::string_view text, const std::string& path) {
    const Members& known = membersOf(kind);
    for (const RawMember& member : SplitJsonObject(text).value_or(std::vector<RawMember>())) {
      const auto found = known.find(LowerAscii(member.Key));
      if (found == known.end()) note(path + member.Key);
      else if (found->second.Fields) InJson(found->second, member.Value, path + member.Key + ".");
    }
  }

  // At the limit further names are dropped, which bounds the answer to a huge body.
  void note(const std::string& name) {
    if (Found.size() < mostTold) Found.insert(name);
  }

  std::unordered_map<std::string_view, Members> known_;  // by the names of their records
};

}  // namespace

std::vector<std::string> IgnoredMembers(const Route& route, const web::Request& request) {
  Search search;
  search.InQuery(route, request);
  if (route.Body.Record.Fields && !web::IsMultipart(request)) search.InBody(route.Body.Record, request.Body);
  return {search.Found.begin(), search.Found.end()};
}

// The body must end with the envelope's closing brace and have a member before it, as the text
// goes in between: {"success":true} becomes {"success":true,"ignored":["x"]}.
void SayIgnored(web::Response& envelope, const std::vector<std::string>& members) {
  envelope.Body.insert(envelope.Body.size() - 1, ",\"ignored\":" + CompactJson(json::value_from(members)));
}

}  // namespace api
