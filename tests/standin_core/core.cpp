/*
 * Plays the core for tests: opens the inbounds of a configuration, relays their connections
 * through the outbounds that routing picks, and counts the traffic. A connection passes from
 * `accept` to `serve`, which learns the target by protocol, and on to `carry`, which routes,
 * dials, logs and joins the two sockets. Connections run on detached threads that use the Core, so
 * it must outlive them. `mutex_` guards inbounds, outbounds, routing, visitors and API
 * connections; `counting_` guards the counters and may be taken while `mutex_` is held, never the
 * other way round.
 */
#include "standin_core/core.h"

#include <ctime>
#include <fstream>

#include <sys/socket.h>
#include <unistd.h>

#include "base/text/text.h"
#include "standin_core/credentials.h"
#include "standin_core/verdict.h"
#include "standin_core/vless.h"

namespace standin {
namespace {

// Tells which protocols let users be added and removed while the core runs; findUsers refuses the
// others.
bool hasUsers(const std::string& protocol) {
  return protocol != "socks" && protocol != "mixed" && protocol != "http" && protocol != "tunnel" &&
         protocol != "dokodemo-door" && protocol != "tun";
}

// Decides which kind of socket the inbound listens on: some protocols use UDP by themselves,
// others through their transport.
Network networkOf(const json::object& inbound) {
  const std::string_view protocol = FindText(inbound, "protocol");
  const std::string_view transport = FindText(Member(inbound, "streamSettings"), "network");
  const bool datagrams = protocol == "hysteria" || protocol == "wireguard" || protocol == "masque" ||
                         transport == "kcp" || transport == "mkcp" || transport == "hysteria";
  return datagrams ? Network::Udp : Network::Tcp;
}

std::optional<Accounts> accountsOf(const json::object& settings) {
  // No value means that no login is asked for. With "password" and no accounts the result is an
  // empty map instead.
  if (FindText(settings, "auth") != "password") return std::nullopt;
  Accounts accounts;
  for (const json::object* account : Objects(settings, "accounts"))
    accounts[std::string(FindText(*account, "user"))] = FindText(*account, "pass");
  return accounts;
}

// The hyphens of an id are optional.
std::string digitsOf(const json::object& account) {
  // Ids are compared in this form, so the configuration and the API may write the same id with or
  // without hyphens.
  std::string id(FindText(account, "id"));
  std::erase(id, '-');
  return id;
}

// Returns where the outbound connects in place of this host.
std::string redirected(const json::object& outbound, const std::string& host) {
  const std::string_view redirect = FindText(Member(outbound, "settings"), "redirect");
  return std::string(redirect.empty() ? host : redirect.substr(0, redirect.rfind(':')));
}

}  // namespace

Core::Core(json::object document, Control& control) : document_(std::move(document)), control_(control) {}

Result<void> Core::Start(std::int64_t apiPort) {
  apiPort_ = apiPort;
  // Outbounds and routing come first, because an inbound accepts connections as soon as it is
  // added.
  for (const json::object* outbound : Objects(document_, "outbounds")) TRY(AddOutbound(*outbound));
  routing_.Load(Member(document_, "routing"));
  for (const json::object* inbound : Objects(document_, "inbounds")) TRY(AddInbound(*inbound));
  return {};
}

Result<void> Core::AddInbound(const json::object& config) {
  // The single inbound is wrapped as a small configuration, so it passes the same check as a whole
  // document.
  TRY(CheckWhole({{"inbounds", json::array{config}}}));
  std::lock_guard lock(mutex_);
  const std::string tag(FindText(config, "tag"));
  if (!tag.empty() && inbounds_.contains(tag)) return Fail("existing tag found: {}", tag);
  // An inbound without a tag is told apart by its place.
  Inbound& inbound = inbounds_[tag.empty() ? fmt::format("#{}", inbounds_.size()) : tag];
  inbound.Protocol = FindText(config, "protocol");
  inbound.Settings = Member(config, "settings");
  for (const json::object* client : ClientsOf(config)) {
    const std::string email(FindText(*client, "email"));
    // Two indexes are kept: Users finds the id by email, for the API, and ById finds the email and
    // level by id, for logins. Both must change together.
    inbound.Users.emplace(UserKey(inbound.Protocol, email), digitsOf(*client));
    inbound.ById[digitsOf(*client)] = {email, Number(*client, "level")};
  }
  // Asking for a counter creates it at zero, so it is listed before there is any traffic. The
  // returned functions are not needed here.
  for (const char* direction : {"uplink", "downlink"}) counter("inbound", tag, direction, {});
  // The inbound is already registered at this point, so after a failure here or in `listen` its
  // tag stays taken until RemoveInbound.
  TRY(CheckStart(config));
  return listen(tag, config, inbound);
}

// Must be called with `mutex_` held, as it goes through `inbounds_`. The inbound gets its Listener
// only after that search, so it does not meet itself there.
Result<void> Core::listen(const std::string& tag, const json::object& config, Inbound& inbound) {
  const std::string host(FindText(config, "listen"));
  const std::int64_t port = Number(config, "port");
  // Without a port, or with a host that is a socket path or begins with "@", the inbound counts as
  // started but nothing listens.
  if (port == 0 || host.starts_with('/') || host.starts_with('@')) return {};
  const Network network = networkOf(config);
  // A port is shared with other processes only, so its second listener here is refused.
  for (const auto& [other, known] : inbounds_)
    if (known.Listener && PortOf(*known.Listener) == port) TRY(Listen(network, host, port, Sharing::Alone));
  Socket listener = TRY(Listen(network, host, port, Sharing::Shared));
  // Shared with the accepting thread, so the descriptor stays open for it after RemoveInbound has
  // erased the inbound.
  inbound.Listener = std::make_shared<Socket>(std::move(listener));
  // A UDP socket merely occupies its port; nothing reads from it.
  if (network == Network::Tcp)
    std::thread([this, tag, listener = inbound.Listener] { accept(tag, listener); }).detach();
  return {};
}

// Runs until Accept yields no socket, which happens after RemoveInbound shuts the listener down.
// Each client gets a thread of its own, so a slow one does not hold up the next.
void Core::accept(const std::string& tag, const std::shared_ptr<Socket>& listener) {
  while (Socket client = Accept(*listener))
    std::thread([this, tag, client = std::make_shared<Socket>(std::move(client))] {
      serve(tag, *client);
    }).detach();
}

Result<void> Core::RemoveInbound(const std::string& tag) {
  std::lock_guard lock(mutex_);
  const auto inbound = inbounds_.find(tag);
  if (inbound == inbounds_.end()) return Fail("not enough information for making a decision");
  // Erasing the inbound would not wake the thread that waits in Accept, since it holds the
  // listener too. Connections already being served go on, because `serve` works with a copy.
  if (inbound->second.Listener) shutdown(inbound->second.Listener->Number(), SHUT_RDWR);
  inbounds_.erase(inbound);
  return {};
}

Result<void> Core::AddOutbound(const json::object& outbound) {
  TRY(CheckWhole({{"outbounds", json::array{outbound}}}));
  std::lock_guard lock(mutex_);
  const std::string tag(FindText(outbound, "tag"));
  const auto same = [&](const json::object& known) { return FindText(known, "tag") == tag; };
  // Several outbounds may lack a tag; only a tag that is given must be unique.
  if (!tag.empty() && std::ranges::any_of(outbounds_, same)) return Fail("existing tag found: {}", tag);
  // The order matters: `route` falls back to the first outbound.
  outbounds_.push_back(outbound);
  for (const char* direction : {"uplink", "downlink"}) counter("outbound", tag, direction, {});
  return {};
}

void Core::RemoveOutbound(const std::string& tag) {
  std::lock_guard lock(mutex_);
  std::erase_if(outbounds_, [&](const json::object& known) { return FindText(known, "tag") == tag; });
}

// The pointer leads into `inbounds_`, so the caller must hold `mutex_` for as long as it uses the
// result.
Result<Core::Inbound*> Core::findUsers(const std::string& tag) {
  const auto inbound = inbounds_.find(tag);
  if (inbound == inbounds_.end())
    return Fail(
        "app/proxyman/command: failed to get handler: {} > app/proxyman/inbound: handler not found: {}", tag,
        tag);
  // A method that starts with "2022-" and no clients in the settings means a single shared
  // password, so there are no users to manage.
  const bool single = FindText(inbound->second.Settings, "method").starts_with("2022-") &&
                      Objects(inbound->second.Settings, "clients").empty();
  if (!hasUsers(inbound->second.Protocol) || single)
    return Fail("app/proxyman/command: proxy is not a UserManager");
  return &inbound->second;
}

Result<void> Core::AddUser(const std::string& tag, const std::string& email, const std::string& accountType,
                           const json::object& account, std::int64_t level) {
  std::lock_guard lock(mutex_);
  Inbound& inbound = *TRY(findUsers(tag));
  const std::string_view method = FindText(inbound.Settings, "method");
  // For instance, "vless" expects "xray.proxy.vless.Account". The next three lines replace this
  // where the type's name does not follow the pattern.
  std::string expected = "xray.proxy." + inbound.Protocol + ".Account";
  if (inbound.Protocol == "hysteria") expected = "xray.proxy.hysteria.account.Account";
  if (inbound.Protocol == "wireguard") expected = "xray.proxy.wireguard.PeerConfig";
  if (method.starts_with("2022-")) expected = "xray.proxy.shadowsocks_2022.Account";
  if (accountType != expected) return Fail("proxy/{}: not a {} account", inbound.Protocol, inbound.Protocol);
  if (inbound.Protocol == "vless" || inbound.Protocol == "vmess") TRY(CheckId(FindText(account, "id")));
  const std::string key = UserKey(inbound.Protocol, email);
  // Other protocols do not refuse an email they already know.
  if ((IgnoresCase(inbound.Protocol) || Is2022(method)) && inbound.Users.contains(key))
    return Fail("proxy/{}: User {} already exists.", inbound.Protocol, email);
  inbound.Users.emplace(key, digitsOf(account));
  inbound.ById[digitsOf(account)] = {email, level};
  return {};
}

Result<void> Core::RemoveUser(const std::string& tag, const std::string& email) {
  std::lock_guard lock(mutex_);
  Inbound& inbound = *TRY(findUsers(tag));
  // Shadowsocks minds the letter case when it adds a user, but not when it removes one.
  const auto isMeant = [&](const auto& user) { return EqualIgnoringCase(user.first, email); };
  const auto user = inbound.Protocol == "shadowsocks" ? std::ranges::find_if(inbound.Users, isMeant)
                                                      : inbound.Users.find(UserKey(inbound.Protocol, email));
  if (user != inbound.Users.end()) {
    // The id is read from the user's entry, so ById has to be cleaned before that entry is erased.
    inbound.ById.erase(user->second);
    inbound.Users.erase(user);
    return {};
  }
  // These two report success for an unknown user, where the others fail.
  if (inbound.Protocol == "hysteria" || inbound.Protocol == "wireguard") return {};
  return Fail("proxy/{}: User {} not found.", inbound.Protocol, email);
}

Result<void> Core::LoadRules(const json::object& routing, bool append) {
  std::lock_guard lock(mutex_);
  // Unless the rules are to be appended, an empty routing is loaded first, so the old rules are
  // gone even if the new ones turn out to be invalid.
  if (!append) routing_.Load({});
  return routing_.Append(routing);
}

Result<void> Core::RemoveRule(const std::string& tag) {
  std::lock_guard lock(mutex_);
  if (tag.empty()) return Fail("empty tag name!");
  // Whether a rule had this tag is not reported; only an empty tag is an error.
  routing_.RemoveRule(tag);
  return {};
}

Result<Way> Core::TestRoute(const Flow& flow) const {
  std::lock_guard lock(mutex_);
  // Unlike `route`, this has no fallback to the first outbound: a flow that matches no rule is an
  // error.
  const auto way = routing_.Find(flow, outboundTags());
  if (!way) return Fail("common: not enough information for making a decision");
  return *way;
}

Result<Core::Balancer> Core::GetBalancer(const std::string& tag) const {
  std::lock_guard lock(mutex_);
  if (!routing_.HasBalancer(tag)) return Fail("app/router: cannot find tag");
  const auto forced = routing_.Overrides.find(tag);
  // The first part is empty when no target is forced.
  return Balancer{forced == routing_.Overrides.end() ? "" : forced->second,
                  routing_.Selected(tag, outboundTags())};
}

Result<void> Core::OverrideBalancer(const std::string& tag, const std::string& target) {
  std::lock_guard lock(mutex_);
  if (!routing_.HasBalancer(tag)) return Fail("app/router: cannot find tag");
  // An empty target lifts the override and leaves the choice to the balancer again.
  if (target.empty()) routing_.Overrides.erase(tag);
  else routing_.Overrides[tag] = target;
  return {};
}

std::vector<std::pair<std::string, std::int64_t>> Core::Counters() {
  std::lock_guard lock(counting_);
  // Flows that a test has ordered are added directly, without asking `counts`, so they show up
  // even if the policy has no such switch. TakeFlows clears them, so they are added once.
  for (const auto& [name, bytes] : control_.TakeFlows()) counters_[name] += bytes;
  return {counters_.begin(), counters_.end()};
}

// Merges what a test has set under "online" with the visitors seen here. For the same email and
// address, the time of the real visit wins.
std::map<std::string, std::map<std::string, std::int64_t>> Core::Online() const {
  std::map<std::string, std::map<std::string, std::int64_t>> online;
  const json::value told = control_.Get("online");
  if (told.is_object())
    for (const auto& [email, addresses] : told.get_object()) {
      auto& known = online[email];  // also without an address
      for (const auto& [address, second] : addresses.as_object()) known[address] = second.as_int64();
    }
  std::lock_guard lock(mutex_);
  for (const auto& [email, addresses] : online_)
    for (const auto& [address, visit] : addresses) online[email][address] = visit.LastOpened;
  return online;
}

bool Core::ServesApi(const std::string& service) const {
  const std::vector<std::string> services = Texts(Member(document_, "api"), "services");
  return std::ranges::find(services, service) != services.end();
}

void Core::DropApiConnections() {
  std::lock_guard lock(mutex_);
  // The sockets are only shut down, not closed. That ends the Join in carryToApi, whose thread
  // then removes its own number.
  for (const int connection : apiConnections_) shutdown(connection, SHUT_RDWR);
}

void Core::serve(const std::string& tag, const Socket& client) {
  Inbound inbound;
  {
    std::lock_guard lock(mutex_);
    const auto known = inbounds_.find(tag);
    if (known == inbounds_.end()) return;
    // A copy, so that the lock is not held while data flows, and removing the inbound or a user
    // does not disturb this connection.
    inbound = known->second;
  }
  Flow flow{.InboundTag = tag};
  if (inbound.Protocol == "socks" || inbound.Protocol == "mixed") return serveSocks(inbound, flow, client);
  if (inbound.Protocol == "vless") return serveVless(inbound, flow, client);
  // For other protocols the connection is accepted and then closed, as the client's socket goes
  // away with its thread.
  if (inbound.Protocol != "tunnel" && inbound.Protocol != "dokodemo-door") return;
  // The first key with a value wins, so "rewriteAddress" goes before "address". The port below is
  // chosen in the same way.
  for (const char* key : {"rewriteAddress", "address"})
    if (flow.Host.empty()) flow.Host = FindText(inbound.Settings, key);
  for (const char* key : {"rewritePort", "port"})
    if (!flow.Port) flow.Port = Number(inbound.Settings, key);
  carry(flow, client);
}

// Records the visitor before the connection is granted, so a client who has its answer is already
// listed as online, and takes the record back after `carry` has returned.
void Core::serveSocks(const Inbound& inbound, Flow flow, const Socket& client) {
  const auto request = ReceiveRequest(client, accountsOf(inbound.Settings));
  if (!request) return;
  flow.User = request->User;
  flow.Host = request->Host;
  flow.Port = request->Port;
  const std::string address = PeerOf(client, false);
  flow.Level = std::to_string(Number(inbound.Settings, "userLevel"));
  const bool isLocal = address == "127.0.0.1" || address == "::1";
  // Visitors are tracked only for a named user from another host, and only if the policy has
  // statsUserOnline for the inbound's level.
  const bool seen = !flow.User.empty() && !isLocal && counts("User", "Online", flow.Level);
  if (seen) {
    std::lock_guard lock(mutex_);
    Visit& visit = online_[flow.User][address];
    // Connections from one address are counted together, and the time is that of the latest.
    visit = {visit.Connections + 1, std::time(nullptr)};
  }
  Grant(client);  // before it is known whether the target can be reached
  carry(flow, client);
  if (!seen) return;
  std::lock_guard lock(mutex_);
  auto& addresses = online_[flow.User];
  // With two connections open from one address, the first to end lowers the count to 1 and the
  // second removes the address. A user without addresses is removed too.
  if (--addresses[address].Connections == 0) addresses.erase(address);
  if (addresses.empty()) online_.erase(flow.User);
}

void Core::serveVless(const Inbound& inbound, Flow flow, const Socket& client) {
  const auto request = ReceiveVless(client);
  const auto user = inbound.ById.find(request ? request->Id : "");
  // An unknown id ends the connection without an answer.
  if (user == inbound.ById.end()) return;
  flow.User = user->second.Email;
  flow.Level = std::to_string(user->second.Level);
  flow.Host = request->Host;
  flow.Port = request->Port;
  // A request without a host carries datagrams. They are counted for the user alone, and do not
  // pass through `carry` and its access log.
  if (flow.Host.empty())
    return RelayDatagrams(client, redirected(outboundOf(route(flow)), ""),
                          counter("user", flow.User, "uplink", flow),
                          counter("user", flow.User, "downlink", flow));
  // This is the VLESS response header, version 0 and no addons, which has to come before the
  // target's data. The length is given because both bytes are zero.
  client.Write({"\0\0", 2});  // the real core waits for the target's first bytes
  carry(flow, client);
}

void Core::carry(const Flow& flow, const Socket& client) {
  const Way way = route(flow);
  const std::string apiTag(FindText(Member(document_, "api"), "tag"));
  // Traffic to the API needs no outbound of that tag, and is neither logged nor counted.
  if (!apiTag.empty() && way.OutboundTag == apiTag) return carryToApi(client);
  const Socket server = dial(way, flow);
  // Without a connection to the target there is no log record, and no traffic is counted.
  if (!server) return;
  logAccess(flow, way, client);

  // Combines the three counters of one direction. They are looked up once per connection, and
  // those that are switched off or have no name do nothing.
  const auto all = [&](const std::string& direction) -> Count {
    return [inbound = counter("inbound", flow.InboundTag, direction, flow),
            outbound = counter("outbound", way.OutboundTag, direction, flow),
            user = counter("user", flow.User, direction, flow)](std::int64_t bytes) {
      inbound(bytes), outbound(bytes), user(bytes);
    };
  };
  const Count down = all("downlink");
  // The upload is counted as it flows in both cases. When splicing, three downloaded chunks of
  // 1,000 bytes appear as one addition of 3,000 after Join returns.
  if (!splices(way)) return Join(client, server, all("uplink"), down);
  std::int64_t spliced = 0;
  Join(client, server, all("uplink"), [&](std::int64_t bytes) { spliced += bytes; });
  down(spliced);
}

// A spliced download is counted only when it ends.
bool Core::splices(const Way& way) const {
  constexpr const char* variable = "XRAY_BUF_SPLICE";
  const char* inherited = std::getenv(variable);
  const json::object& own = Member(document_, "env");
  // The configuration's own "env" takes precedence over the process environment, even when its
  // value is something other than "disable".
  if ((own.contains(variable) ? FindText(own, variable) : inherited ? inherited : "") == "disable")
    return false;
  return IsOneOf(FindText(outboundOf(way), "protocol"), {"freedom", "direct"});
}

// Returns a copy that stays valid after the lock is released. An unknown tag gives an empty
// object, for which `dial` opens nothing. Text found in the result points into it, so the copy
// must outlive that text.
json::object Core::outboundOf(const Way& way) const {
  std::lock_guard lock(mutex_);
  for (const json::object& known : outbounds_)
    if (FindText(known, "tag") == way.OutboundTag) return known;
  return {};
}

void Core::Announce() {
  isAnnounced_ = true;
  isAnnounced_.notify_all();
}

void Core::carryToApi(const Socket& client) {
  // Holds API connections back until Announce has been called; from then on the wait returns at
  // once.
  isAnnounced_.wait(false);
  const Socket api = Dial("127.0.0.1", apiPort_);
  {
    std::lock_guard lock(mutex_);
    apiConnections_.insert(client.Number());
  }
  Join(
      client, api, [](std::int64_t) {}, [](std::int64_t) {});
  std::lock_guard lock(mutex_);
  // The number must be removed before the client's socket is closed. Otherwise the system could
  // give it to a new connection, which DropApiConnections would then shut down.
  apiConnections_.erase(client.Number());
}

Way Core::route(const Flow& flow) const {
  std::lock_guard lock(mutex_);
  const std::vector<std::string> tags = outboundTags();
  if (const auto way = routing_.Find(flow, tags)) return *way;
  // Without a matching rule the first outbound is used. Without any outbound the tag is empty.
  return {tags.empty() ? "" : tags.front(), {}};
}

Socket Core::dial(const Way& way, const Flow& flow) const {
  const json::object outbound = outboundOf(way);
  const std::string_view protocol = FindText(outbound, "protocol");
  const json::object& settings = Member(outbound, "settings");
  if (protocol == "loopback") {
    // The flow is routed again as if it came from the named inbound. `carry` keeps the first way,
    // so the log and the counters name the loopback outbound.
    Flow again = flow;
    again.InboundTag = FindText(settings, "inboundTag");
    // The same inbound tag would lead to the same outbound again, without end.
    if (again.InboundTag == flow.InboundTag) return Socket();
    return dial(route(again), again);
  }
  // The target is dialled directly, at the redirected host if there is one. Port 0 gives no
  // connection.
  if (protocol == "freedom" || protocol == "direct")
    return flow.Port ? Dial(redirected(outbound, flow.Host), flow.Port) : Socket();
  // Any other protocol, or an outbound that was not found, opens nothing, and `carry` then drops
  // the client.
  if (protocol != "socks") return Socket();

  const auto servers = Objects(settings, "servers");
  // The address may stand in a list of servers or directly in the settings, and the login in a
  // list of users or directly at the server. Of a list, only the first entry is used.
  const json::object& server = servers.empty() ? settings : *servers.front();
  const auto users = Objects(server, "users");
  const json::object& user = users.empty() ? server : *users.front();
  return DialThrough(Dial(std::string(FindText(server, "address")), Number(server, "port")),
                     std::string(FindText(user, "user")), std::string(FindText(user, "pass")), flow.Host,
                     flow.Port);
}

// The caller must hold `mutex_`. The tags keep the order of the outbounds, on which the fallback
// in `route` depends.
std::vector<std::string> Core::outboundTags() const {
  std::vector<std::string> tags;
  for (const json::object& outbound : outbounds_) tags.emplace_back(FindText(outbound, "tag"));
  return tags;
}

// Without these switches the core has no such counter.
bool Core::counts(const std::string& kind, const std::string& what, const std::string& level) const {
  const json::object& policy = Member(document_, "policy");
  // Users have their switches under their level, inbounds and outbounds under "system". The names
  // are put together as in "statsUserUplink" or "statsInboundDownlink".
  const json::object& switches =
      kind == "User" ? Member(Member(policy, "levels"), level) : Member(policy, "system");
  const json::value* value = switches.if_contains("stats" + kind + what);
  return value && value->is_bool() && value->get_bool();
}

Count Core::counter(std::string kind, const std::string& name, std::string direction, const Flow& flow) {
  // Built before the next line capitalises the words, as the key needs them in lower case:
  // "user>>>anna>>>traffic>>>uplink".
  const std::string key = fmt::format("{}>>>{}>>>traffic>>>{}", kind, name, direction);
  for (std::string* word : {&kind, &direction}) word->front() = static_cast<char>(word->front() - 'a' + 'A');
  // A caller need not check anything: without a name or a switch it gets a function that does
  // nothing.
  if (name.empty() || !counts(kind, direction, flow.Level)) return [](std::int64_t) {};
  const Count count = [this, key](std::int64_t bytes) {
    std::lock_guard lock(counting_);
    counters_[key] += bytes;
  };
  // Creates the counter, so that Counters lists it with 0 before the first byte.
  count(0);
  return count;
}

void Core::logAccess(const Flow& flow, const Way& way, const Socket& client) const {
  const std::string path(FindText(Member(document_, "log"), "access"));
  // "none" turns the log off, an empty path means standard output, and any other is a file to
  // append to.
  if (path == "none") return;
  char time[32];
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  // localtime_r fills a local variable, as several connections may log at the same time. The text
  // has 26 characters, which fits the buffer with its end.
  std::strftime(time, sizeof(time), "%Y/%m/%d %H:%M:%S.000000", localtime_r(&now, &local));
  const std::string record = fmt::format("{} from {} accepted tcp:{}:{} [{} -> {}]{}\n", time,
                                         PeerOf(client, true), flow.Host, flow.Port, flow.InboundTag,
                                         way.OutboundTag, flow.User.empty() ? "" : " email: " + flow.User);
  if (path.empty()) std::ignore = ::write(STDOUT_FILENO, record.data(), record.size());
  else std::ofstream(path, std::ios::app) << record;
}

}  // namespace standin
