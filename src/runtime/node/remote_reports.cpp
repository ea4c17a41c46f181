// What a Remote reads from its node, and what it hands over beside changes.
#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "runtime/node/remote.h"

namespace runtime {
namespace {

// Takes the result of a call as it is, so that callers can wrap the call itself: its error is
// passed on, and an answer without text counts as an empty list.
template <class Record>
Result<std::vector<Record>> listOf(const Result<NodeJson>& answer, const char* what) {
  if (!answer) return tl::unexpected(answer.error());
  if (answer->Text.empty()) return std::vector<Record>();
  // The limit follows from the length of the answer. The object has to live until the list is
  // parsed.
  const JsonAllowance allowance(MostBesideAnswer(answer->Text.size()));
  return Wrap(ListFromJson<Record>(answer->Text), "decode {}", what);
}

// An upper bound, as texts may hold such characters, too.
std::size_t mostValuesIn(const RawJson& document) {
  // Each bracket stands for the first value inside it, and each comma for one more. So
  // `{"a":[1,2]}` counts as 3, for the array and its two numbers.
  return std::ranges::count_if(document.Text, [](char c) { return c == ',' || c == '[' || c == '{'; });
}

// Writes wait while new inbounds are taken over. What is stored of them is parsed again and again, also after
// a restart, and a document such as "[[0],[0]]" takes many times its length then. Pages get the names every
// few seconds.
Result<void> checkSizes(const std::vector<Inbound>& inbounds) {
  constexpr std::size_t mostInbounds = 2'000;
  constexpr std::size_t longestName = 10'000;
  // Checked first, so that the loops below run over a bounded number of inbounds.
  if (inbounds.size() > mostInbounds) return Fail("the node reports more than {} inbounds", mostInbounds);
  std::size_t values = 0;
  std::size_t bytes = 0;
  for (const Inbound& inbound : inbounds) {
    for (const std::string* name :
         {&inbound.Tag, &inbound.Remark, &inbound.Listen, &inbound.ShareAddr, &inbound.OriginNodeGuid})
      if (name->size() > longestName) return Fail("the node reports a name of {} bytes", name->size());
    for (const RawJson* document :
         {&inbound.Settings, &inbound.StreamSettings, &inbound.Sniffing, &inbound.Certificates}) {
      // Both sums run over all inbounds, so splitting a large document among many of them doesn't
      // get round the limit.
      values += mostValuesIn(*document);
      bytes += document->Text.size();
    }
  }
  // Those of 200,000 clients. A client's value takes some 20 bytes with its key.
  const std::size_t mostValues = std::min<std::size_t>(3'000'000, 100'000 + bytes / 8);
  // 800,000 bytes may hold 200,000 values, and from 23,200,000 bytes on the limit stays at
  // 3,000,000. The constant part lets small reports be as dense as they like: "[[0],[0]]" has 4
  // values in 9 bytes, far more than one in 8.
  if (values > mostValues) return Fail("the node reports inbounds with more than {} values", mostValues);
  return {};
}

// Only borrows the answer, as FetchTrafficSnapshot goes on to read its text and room.
Result<std::vector<Inbound>> inboundsIn(const Result<NodeJson>& answer) {
  auto inbounds = TRY(listOf<Inbound>(answer, "inbound list"));
  TRY(checkSizes(inbounds));
  return inbounds;
}

// Returns the keys of the first object in a list, or none.
std::set<std::string, std::less<>> keysOfFirst(std::string_view list) {
  std::set<std::string, std::less<>> keys;
  const auto elements = SplitJsonArray(list);
  // The text of this failure is shown nowhere. It merely gives both branches a common type, so
  // that an unreadable list, an empty one and a first element that isn't an object all end in an
  // empty set.
  const auto members =
      elements && !elements->empty() ? SplitJsonObject(elements->front()) : Fail("it is empty");
  if (members)
    for (const RawMember& member : *members) keys.emplace(member.Key);
  return keys;
}

// Pages get every few seconds who is online. So what a node says of names that its own inbounds don't have is
// dropped as it is read. Anything but a list of names counts as an empty one, and so does a longer answer
// than that of 100,000 clients.
class KnownNames {
 public:
  // Stores only a view, so the text must outlive this object. The allowance grows with each call,
  // even for a name that is known already: an email in two inbounds adds 40.
  void Add(std::string_view name) {
    known_.insert(name);
    left_ += mostPanels;
  }

  std::vector<std::string> In(const RawJson& answer) { return in(parsed(answer)); }

  // A panel of whose names none is kept gets no entry. So an empty result means that nobody known
  // was found, which FetchTrafficSnapshot relies on for its second question.
  ListsByGuid ByGuid(const RawJson& answer) {
    ListsByGuid lists;
    const json::value tree = parsed(answer);
    if (const json::object* panels = tree.if_object())
      for (const auto& [guid, names] : *panels)
        if (auto known = in(names); !known.empty()) lists[guid] = std::move(known);
    return lists;
  }

 private:
  // The limit is on the sum, not on each name: three added names allow 60 in all, and a single one
  // of them may use these up.
  static constexpr std::size_t mostPanels = 20;  // on which a client is online at once, on average

  static json::value parsed(const RawJson& answer) {
    constexpr std::size_t longest = 4 << 20;
    if (answer.Text.size() > longest) return nullptr;
    const JsonAllowance allowance(MostBesideAnswer(answer.Text.size()));
    // Null is neither an object nor an array, so both readers take it for an empty answer.
    return ParseJson(answer.Text).value_or(nullptr);
  }

  std::vector<std::string> in(const json::value& list) {
    std::vector<std::string> names;
    const json::array* elements = list.if_array();
    if (!elements) return names;
    for (const json::value& element : *elements) {
      const json::string* name = element.if_string();
      // A name that is dropped costs nothing of the allowance, while one that is listed twice is
      // kept and counted twice. Once nothing is left, the rest of the list is skipped.
      if (!left_ || !name || !known_.contains(std::string_view(*name))) continue;
      names.emplace_back(*name);
      --left_;
    }
    return names;
  }

  std::unordered_set<std::string_view> known_;  // they lie in the report
  std::size_t left_ = 0;  // how many more names are taken
};

// Reads two levels of objects, the panels and in each its clients, down to a list of entries. One
// malformed part fails the whole, and a panel without clients gets no entry.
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
  // Static, as the returned span points into it.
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
  // checkAmneziaWGKernel also calls this merely to get a first answer from the node, and ignores
  // the list.
  return listOf<RemoteInboundOption>(api_.Get(context, "panel/api/inbounds/list?bare=1"), "inbound list");
}

Result<std::vector<Inbound>> Remote::ListInbounds(const Context& context) {
  return inboundsIn(api_.GetChanging(context, "panel/api/inbounds/list"));
}

Result<TrafficSnapshot> Remote::FetchTrafficSnapshot(const Context& context, const std::string& masterGuid) {
  TrafficSnapshot snapshot{.MasterGuid = masterGuid};
  {
    auto answer = api_.GetChanging(context, "panel/api/inbounds/list", masterGuid);
    // Returns if the call failed, so the answer can be dereferenced below.
    snapshot.Inbounds = TRY(inboundsIn(answer));
    snapshot.InboundKeys = keysOfFirst(answer->Text);
    snapshot.Room = std::move(answer->Room);
  }
  // Read before the next call, so that both are as of the list of inbounds.
  snapshot.DataId = api_.DataId();
  snapshot.Mark = api_.Mark();

  // Both hold views into `snapshot.Inbounds`, which must not change until the last answer is
  // filtered.
  KnownNames emails, tags;
  for (const Inbound& inbound : snapshot.Inbounds) {
    tags.Add(inbound.Tag);
    for (const ClientTraffic& client : inbound.ClientStats) emails.Add(client.Email);
  }
  const Context hurried = Hurried(context, snapshot.Room);
  if (const auto tree = api_.Post(hurried, "panel/api/clients/onlinesByGuid"))
    snapshot.OnlineTree = emails.ByGuid(*tree);
  // Also so if the first call failed, which is why that isn't logged. As an empty tree has used up
  // nothing, `emails` still has its full allowance here.
  if (snapshot.OnlineTree.empty()) {
    const auto online = api_.Post(hurried, "panel/api/clients/onlines");
    if (online) snapshot.OnlineEmails = emails.In(*online);
    else logger::Warning("remote {} onlines fetch failed: {}", Node().Name, online.error().Text);
  }

  const auto active = api_.Post(hurried, "panel/api/clients/activeInbounds");
  // A failure leaves the tree empty, and the snapshot is returned all the same.
  if (active) snapshot.ActiveInboundTree = tags.ByGuid(*active);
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
  // Without this, an empty answer would reach the JSON parser as a document.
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
  // Starts with a comma, so it can only follow the email, which opens each object.
  const auto append = [&](const char* key, std::int64_t value) {
    fmt::format_to(std::back_inserter(text), R"(,"{}":{})", key, value);
  };
  for (const auto& client : traffics) {  // of tens of thousands, the node needs no more than this
    // The first element is told by its address, so `client` has to stay a reference. With a copy,
    // each object would begin with a comma.
    text += &client == traffics.data() ? R"({"email":)" : R"(,{"email":)";
    AppendJsonString(text, client.Email);
    append("up", client.Up);
    append("down", client.Down);
    // Zeros are left out from here on, so a client without them takes just
    // `{"email":"a","up":5,"down":7}`.
    if (client.BesideUp) append("besideUp", client.BesideUp);
    if (client.BesideDown) append("besideDown", client.BesideDown);
    if (client.IsLastPeriod) text += R"(,"isLastPeriod":true)";
    if (client.LastSubFetch) append("lastSubFetch", client.LastSubFetch);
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
  // This waits for calls made through `tell`, for 4 s at most. Then the mark is left either way.
  awaitChanges();  // or those that know only the former mark would come too late
  return post(context, "panel/api/inbounds/mark",
              JsonBody(json::object{{"masterGuid", masterGuid}, {"mark", mark}}));
}

Result<std::string> Remote::FetchMark(const Context& context, const std::string& masterGuid) {
  // The answer itself isn't needed, only the mark that `api_` has noted from it. A node without
  // one gives "".
  TRY(api_.LookAt(context, "panel/api/inbounds/list", masterGuid));
  return api_.Mark().value_or("");
}

Result<std::string> Remote::TellCalendar(const Context& context, const store::MasterCalendar& calendar) {
  const RawJson answer = TRY(api_.Post(context, "panel/api/inbounds/calendar", JsonBody(ToJson(calendar))));
  const auto kept = ParseJsonObject(answer.Text);
  // An answer that isn't a JSON object gives "" instead of a failure, as the node has accepted the
  // calendar by then.
  return kept ? std::string(FindText(*kept, "timeZone")) : "";
}

Result<void> Remote::UpdatePanel(const Context& context, Channel channel) {
  // For the node's own channel, the body stays empty.
  return post(context, "panel/api/server/updatePanel",
              channel == Channel::Development ? FormBody({{"dev", "true"}}) : NodeBody());
}

}  // namespace runtime
