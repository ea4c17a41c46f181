// What a Remote reads from its node, and what it hands over beside changes.
#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "runtime/node/remote.h"

namespace runtime {
namespace {

template <class Record>
Result<std::vector<Record>> listOf(const Result<NodeJson>& answer, const char* what) {
  if (!answer) return tl::unexpected(answer.error());
  if (answer->Text.empty()) return std::vector<Record>();
  const JsonAllowance allowance(MostBesideAnswer(answer->Text.size()));
  return Wrap(ListFromJson<Record>(answer->Text), "decode {}", what);
}

// An upper bound, as texts may hold such characters, too.
std::size_t mostValuesIn(const RawJson& document) {
  return std::ranges::count_if(document.Text, [](char c) { return c == ',' || c == '[' || c == '{'; });
}

// What is stored of inbounds is parsed again and again, also after a restart, and a document such as
// "[[0],[0]]" takes many times its length then. Pages get the names every few seconds.
Result<void> checkSizes(const std::vector<Inbound>& inbounds) {
  constexpr std::size_t longestName = 10'000;
  std::size_t values = 0;
  std::size_t bytes = 0;
  for (const Inbound& inbound : inbounds) {
    for (const std::string* name : {&inbound.Tag, &inbound.Remark, &inbound.Listen, &inbound.ShareAddr})
      if (name->size() > longestName) return Fail("the node reports a name of {} bytes", name->size());
    for (const RawJson* document : {&inbound.Settings, &inbound.StreamSettings, &inbound.Sniffing}) {
      values += mostValuesIn(*document);
      bytes += document->Text.size();
    }
  }
  // Those of 200,000 clients. A client's value takes some 20 bytes with its key.
  const std::size_t mostValues = std::min<std::size_t>(3'000'000, 100'000 + bytes / 8);
  if (values > mostValues) return Fail("the node reports inbounds with more than {} values", mostValues);
  return {};
}

Result<std::vector<Inbound>> inboundsIn(const Result<NodeJson>& answer) {
  auto inbounds = TRY(listOf<Inbound>(answer, "inbound list"));
  TRY(checkSizes(inbounds));
  return inbounds;
}

// Returns the keys of the first object in a list, or none.
std::set<std::string, std::less<>> keysOfFirst(std::string_view list) {
  std::set<std::string, std::less<>> keys;
  const auto elements = SplitJsonArray(list);
  const auto members =
      elements && !elements->empty() ? SplitJsonObject(elements->front()) : Fail("it is empty");
  if (members)
    for (const RawMember& member : *members) keys.emplace(member.Key);
  return keys;
}

std::vector<std::string> textsOf(const json::value& list) {
  auto texts = json::try_value_to<std::vector<std::string>>(list);
  return texts ? *std::move(texts) : std::vector<std::string>();
}

// Pages get every few seconds who is online. Enough for 100,000 clients; a longer list counts as an empty
// one.
constexpr std::size_t longestList = 4 << 20;

std::vector<std::string> textsOf(const RawJson& answer) {
  if (answer.Text.size() > longestList) return {};
  const JsonAllowance allowance(MostBesideAnswer(answer.Text.size()));
  return textsOf(ParseJson(answer.Text).value_or(nullptr));
}

// A member that is no list counts as an empty one.
ListsByGuid listsOf(const RawJson& answer) {
  if (answer.Text.size() > longestList) return {};
  const JsonAllowance allowance(MostBesideAnswer(answer.Text.size()));
  ListsByGuid lists;
  for (const auto& [guid, value] : ParseJsonObject(answer.Text).value_or(json::object()))
    lists[guid] = textsOf(value);
  return lists;
}

Result<store::ClientIpsByGuid> ipsByGuid(const std::string& text) {
  const JsonAllowance allowance(MostBesideAnswer(text.size()));
  store::ClientIpsByGuid ips;
  for (const RawMember& panel : TRY(SplitJsonObject(text)))
    for (const RawMember& client : TRY(SplitJsonObject(panel.Value)))
      ips[panel.Key][client.Key] = TRY(ListFromJson<ClientIpEntry>(client.Value));
  return ips;
}

}  // namespace

std::span<const Field> RemoteInboundOption::Fields() {
  static constexpr Field fields[] = {
      Key<&RemoteInboundOption::Id>("id"),
      Key<&RemoteInboundOption::Tag>("tag"),
      Key<&RemoteInboundOption::Remark>("remark"),
      Key<&RemoteInboundOption::Listen>("listen"),
      Key<&RemoteInboundOption::Protocol>("protocol"),
      Key<&RemoteInboundOption::Port>("port"),
  };
  return fields;
}

std::span<const Field> WebCertFiles::Fields() {
  static constexpr Field fields[] = {
      Key<&WebCertFiles::WebCertFile>("webCertFile"),
      Key<&WebCertFiles::WebKeyFile>("webKeyFile"),
  };
  return fields;
}

// Older panels list the clients, too.
Result<std::vector<RemoteInboundOption>> Remote::ListInboundOptions(const Context& context) {
  return listOf<RemoteInboundOption>(api_.Get(context, "panel/api/inbounds/list?bare=1"), "inbound list");
}

Result<std::vector<Inbound>> Remote::ListInbounds(const Context& context) {
  return inboundsIn(api_.GetChanging(context, "panel/api/inbounds/list"));
}

Result<TrafficSnapshot> Remote::FetchTrafficSnapshot(const Context& context, const std::string& masterGuid) {
  TrafficSnapshot snapshot;
  {
    auto answer = api_.GetChanging(context, "panel/api/inbounds/list", masterGuid);
    snapshot.Inbounds = TRY(inboundsIn(answer));
    snapshot.InboundKeys = keysOfFirst(answer->Text);
    snapshot.Room = std::move(answer->Room);
  }
  snapshot.DataId = api_.DataId();
  snapshot.Mark = api_.Mark();

  const Context hurried = Hurried(context, snapshot.Room);
  if (const auto tree = api_.Post(hurried, "panel/api/clients/onlinesByGuid"))
    snapshot.OnlineTree = listsOf(*tree);
  if (snapshot.OnlineTree.empty()) {
    const auto online = api_.Post(hurried, "panel/api/clients/onlines");
    if (online) snapshot.OnlineEmails = textsOf(*online);
    else logger::Warning("remote {} onlines fetch failed: {}", Node().Name, online.error().Text);
  }

  const auto active = api_.Post(hurried, "panel/api/clients/activeInbounds");
  if (active) snapshot.ActiveInboundTree = listsOf(*active);
  else logger::Debug("remote {} active inbounds fetch failed: {}", Node().Name, active.error().Text);
  return snapshot;
}

Result<std::vector<HostGroup>> Remote::FetchHostGroups(const Context& context) {
  return listOf<HostGroup>(api_.Get(context, "panel/api/hosts/list"), "host groups");
}

Result<std::vector<InboundClientIps>> Remote::FetchAllClientIps(const Context& context) {
  return listOf<InboundClientIps>(api_.Get(context, "panel/api/server/clientIps"), "client ips");
}

Result<store::ClientIpsByGuid> Remote::FetchClientIpsByGuid(const Context& context) {
  const NodeJson answer = TRY(api_.Post(context, "panel/api/clients/clientIpsByGuid"));
  if (answer.Text.empty()) return store::ClientIpsByGuid();
  return Wrap(ipsByGuid(answer.Text), "decode client ips by guid");
}

Result<std::vector<NodeSummary>> Remote::GetDescendants(const Context& context) {
  return listOf<NodeSummary>(api_.Get(context, "panel/api/server/descendants"), "descendants");
}

Result<WebCertFiles> Remote::GetWebCertFiles(const Context& context) {
  const RawJson answer = TRY(api_.Get(context, "panel/api/server/getWebCertFiles"));
  return Wrap(FromJson<WebCertFiles>(answer.Text), "decode web cert files");
}

Result<void> Remote::PushAllClientIps(const Context& context, const std::vector<InboundClientIps>& ips) {
  return post(context, "panel/api/server/clientIps", JsonBody(ToJson(ips)));
}

Result<void> Remote::PushGlobalClientTraffics(const Context& context, const std::string& masterGuid,
                                              const std::vector<ClientGlobalTraffic>& traffics) {
  std::string text = R"({"masterGuid":)";
  AppendJsonString(text, masterGuid);
  text += R"(,"traffics":[)";
  const auto append = [&](const char* key, std::int64_t bytes) {
    fmt::format_to(std::back_inserter(text), R"(,"{}":{})", key, bytes);
  };
  for (const auto& client : traffics) {  // of tens of thousands, the node needs no more than this
    text += &client == traffics.data() ? R"({"email":)" : R"(,{"email":)";
    AppendJsonString(text, client.Email);
    append("up", client.Up);
    append("down", client.Down);
    if (client.BesideUp) append("besideUp", client.BesideUp);
    if (client.BesideDown) append("besideDown", client.BesideDown);
    if (client.IsLastPeriod) text += R"(,"isLastPeriod":true)";
    text += '}';
  }
  text += "]}";
  return post(context, "panel/api/inbounds/pushClientTraffics", JsonBody(RawJson{std::move(text)}));
}

Result<std::vector<ClientGlobalTraffic>> Remote::FetchGlobalClientTraffics(const Context& context,
                                                                           const std::string& masterGuid,
                                                                           UnixMs since) {
  const std::string path =
      fmt::format("panel/api/inbounds/clientTraffics?masterGuid={}&since={}", UrlEncode(masterGuid), since);
  return listOf<ClientGlobalTraffic>(api_.Get(context, path), "client traffics");
}

Result<void> Remote::LeaveMark(const Context& context, const std::string& masterGuid,
                               const std::string& mark) {
  return post(context, "panel/api/inbounds/mark",
              JsonBody(json::object{{"masterGuid", masterGuid}, {"mark", mark}}));
}

Result<std::string> Remote::FetchMark(const Context& context, const std::string& masterGuid) {
  TRY(api_.LookAt(context, "panel/api/inbounds/list", masterGuid));
  return api_.Mark().value_or("");
}

Result<std::string> Remote::TellCalendar(const Context& context, const store::MasterCalendar& calendar) {
  const RawJson answer = TRY(api_.Post(context, "panel/api/inbounds/calendar", JsonBody(ToJson(calendar))));
  const auto kept = ParseJsonObject(answer.Text);
  return kept ? std::string(FindText(*kept, "timeZone")) : "";
}

Result<void> Remote::UpdatePanel(const Context& context, Channel channel) {
  return post(context, "panel/api/server/updatePanel",
              channel == Channel::Development ? FormBody({{"dev", "true"}}) : NodeBody());
}

}  // namespace runtime
