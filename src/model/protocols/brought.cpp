#include "model/protocols/brought.h"

#include <set>

#include "base/json/comments.h"
#include "base/json/json_members.h"
#include "base/random.h"
#include "base/text/text.h"
#include "model/inbounds/document.h"
#include "model/protocols.h"
#include "model/protocols/shadowsocks.h"

namespace {

// Members of an inbound -------------------------------------------------------------------------------------

BroughtInbound& broughtOf(void* record) { return *static_cast<BroughtInbound*>(record); }

// Forms write the value as it is, and JSON may have it in quotes.
std::string plain(std::string_view text) {
  const auto json = ParseJson(text);
  return Trim(json && json->is_string() ? std::string_view(json->get_string()) : text);
}

Result<void> readEnable(std::string_view text, void* record) {
  broughtOf(record).IsCores = false;
  return ReadForm(Inbound::Fields(), {{"enable", plain(text)}}, record);
}

Result<void> readPort(std::string_view text, void* record) {
  const std::string port = plain(text);
  if (port.find_first_of(",-:", 1) != port.npos)
    return FailAt({"port", "format"},
                  "port {}: the panel serves an inbound on one port, which must be a number", Quoted(port));
  return ReadForm(Inbound::Fields(), {{"port", port}}, record);
}

Result<void> readProtocol(std::string_view text, void* record) {
  std::string& protocol = broughtOf(record).Protocol = LowerAscii(plain(text));  // as the core reads it
  if (protocol == "socks") protocol = "mixed";
  if (protocol == "dokodemo-door") protocol = "tunnel";
  return {};
}

// The core, too, refuses an inbound at which nobody can arrive.
Result<void> checkPort(const BroughtInbound& brought) {
  const bool isSocket = brought.Listen.starts_with('/') || brought.Listen.starts_with('@');
  if (brought.Port || isSocket || brought.Protocol == "tun") return {};
  return FailAt({"port", "required"}, "the inbound needs a port");
}

// Users -----------------------------------------------------------------------------------------------------

// Returns what the core calls those whom an inbound of the protocol lets in, beside the name that the panel
// uses.
std::pair<std::string_view, std::string_view> namesOfUsers(std::string_view protocol) {
  if (protocol == "http" || protocol == "mixed") return {"users", "accounts"};
  if (!ProtocolOf(protocol).HasClients() || !IsServedByCore(protocol)) return {};
  return {protocol == "wireguard" ? "peers" : "users", "clients"};
}

// What the core can do for a single user and the panel can't tell it.
Result<void> checkUser(std::string_view protocol, const json::object& user) {
  constexpr std::pair<std::string_view, std::string_view> unknown[] = {
      {"vless", "testpre"}, {"vless", "testseed"}, {"vmess", "experiments"}, {"wireguard", "endpoint"}};
  const std::string name = Quoted(EmailOf(user));
  for (const auto& [of, key] : unknown)
    if (protocol == of && user.contains(key))
      return FailAt({std::string(key)}, "client {}: the panel can't keep \"{}\"", name, key);
  if (protocol == "shadowsocks" && user.contains("address"))
    return FailAt({"address"}, "client {}: the panel can't serve a Shadowsocks relay (\"address\")", name);
  if (const json::value& level = At(user, "level"); level.is_number() && !EqualJson(level, 0))
    return FailAt({"level"}, "client {}: the panel serves everybody at level 0, not {}", name,
                  CompactJson(level));
  return {};
}

void completeUser(std::string_view flow, json::object& user) {
  if (const json::value& enable = At(user, "enable"); enable.is_null()) user["enable"] = true;
  if (Trim(EmailOf(user)).empty()) user["email"] = RandomLowerText(8);
  if (!flow.empty() && FindText(user, "flow").empty()) user["flow"] = flow;
}

// In the core, each Shadowsocks user has a method of his own.
Result<void> takeMethod(json::object& settings) {
  std::set<std::string_view> methods;
  for (const json::value& user : Elements(std::as_const(settings), "clients"))
    if (const std::string_view method = FindText(user, "method"); !method.empty()) methods.insert(method);
  if (methods.size() > 1)
    return FailAt({"method"}, "an inbound has one method for all its clients, not {} and {}",
                  *methods.begin(), *std::next(methods.begin()));
  if (methods.size() == 1) settings["method"] = std::string(*methods.begin());
  return {};
}

// A Shadowsocks server may have one password in place of a list of users.
Result<void> takeSharedPassword(json::object& settings) {
  if (settings.contains("clients")) return {};
  if (Shadowsocks2022KeyBytes(FindText(settings, "method")))
    return FailAt(
        {"clients", "required"},
        "this Shadowsocks 2022 server has one key for everybody, and the panel can only serve clients "
        "who have keys of their own (\"clients\")");
  const std::string password(FindText(settings, "password")), email(FindText(settings, "email"));
  if (password.empty()) return FailAt({"password", "required"}, "the Shadowsocks server needs a password");
  json::object user{{"password", password}, {"email", email}};
  if (const json::value& level = At(settings, "level"); !level.is_null()) user["level"] = level;
  settings.erase("email");
  settings.erase("level");
  settings["clients"] = json::array{std::move(user)};
  return {};
}

// A Hysteria server may have one in its stream settings, which counts as long as there are no users.
void takeSharedAuth(json::object& settings, json::value& stream) {
  json::object* hysteria = FindObject(stream, "hysteriaSettings");
  const std::string auth(hysteria ? FindText(*hysteria, "auth") : "");
  if (auth.empty()) return;
  hysteria->erase("auth");
  if (Elements(settings, "clients").empty()) settings["clients"] = json::array{json::object{{"auth", auth}}};
}

Result<void> translateUsers(std::string_view protocol, json::object& settings) {
  const std::string flow(protocol == "vless" ? FindText(settings, "flow") : "");
  if (!flow.empty()) settings.erase("flow");
  for (json::value& value : Elements(settings, "clients")) {
    json::object* user = value.if_object();
    if (!user) continue;
    TRY(checkUser(protocol, *user));
    completeUser(flow, *user);
  }
  return protocol == "shadowsocks" ? takeMethod(settings) : Result<void>();
}

Result<void> takeUsers(const BroughtInbound& brought, json::object& settings, json::value& stream) {
  const std::string& protocol = brought.Protocol;
  const auto [name, ours] = namesOfUsers(protocol);
  if (!name.empty()) RenameMember(settings, name, ours);  // the core, too, prefers the older name
  if (protocol == "shadowsocks" && brought.IsCores) TRY(takeSharedPassword(settings));
  if (protocol == "hysteria") takeSharedAuth(settings, stream);
  return translateUsers(protocol, settings);
}

// Documents -------------------------------------------------------------------------------------------------

Result<json::value> read(const RawJson& document) {
  return Trim(document.Text).empty() ? json::value() : ParseJson(document.Text);
}

// The core reads names in any case.
void lowerNames(json::object& stream) {
  for (const char* key : {"network", "method", "security"})
    if (json::value* name = stream.if_contains(key); name && name->is_string())
      *name = LowerAscii(name->get_string());
}

// Published inbounds are older than the core's rule by which REALITY refuses all apps but current ones of its
// own, unless it is told the lowest version.
void admitAllApps(json::value& stream) {
  json::object* reality = FindObject(stream, "realitySettings");
  if (reality && FindText(*reality, "minClientVer").empty()) (*reality)["minClientVer"] = "1.8.0";
}

// The core assumes what isn't said; links and forms want to know it.
void completeStream(std::string_view protocol, json::value& stream) {
  const ProtocolInfo& info = ProtocolOf(protocol);
  if (!info.HasStream || info.RunsOverQuic || info.ListensOn == Udp) return;
  if (stream.is_null() && info.HasClients()) stream = json::object();
  json::object* members = stream.if_object();
  if (!members) return;
  lowerNames(*members);
  if (FindText(*members, "network").empty() && FindText(*members, "method").empty())
    (*members)["network"] = "tcp";
  if (FindText(*members, "security").empty()) (*members)["security"] = "none";
}

// An unchanged document keeps its bytes.
void replace(RawJson& document, const json::value& before, const json::value& now) {
  if (now != before) document.Text = WrittenJson(now);
}

void dropComments(Inbound& inbound) {
  for (RawJson* document : {&inbound.Settings, &inbound.StreamSettings, &inbound.Sniffing})
    if (!CheckJson(document->Text)) document->Text = WithoutComments(document->Text);
}

}  // namespace

std::span<const Field> BroughtInbound::Fields() {
  static const std::vector<Field> fields = [] {
    std::vector<Field> fields(Inbound::Fields().begin(), Inbound::Fields().end());
    for (Field& field : fields) {
      const std::string_view key = field.Json ? field.Json : "";
      if (key == "enable") field.Read = readEnable;
      if (key == "port") field.Read = readPort;
      if (key == "protocol") field.Read = readProtocol;
    }
    return fields;
  }();
  return fields;
}

Result<BroughtInbound> ReadBroughtInbound(std::string_view text) {
  const json::object members = TRY(ParseJsonObject(WithoutComments(text)));
  if (members.contains("inbounds"))
    return Fail("this is a whole configuration, of which the panel takes one inbound at a time");
  return FromJson<BroughtInbound>(members);
}

Result<Inbound> TranslateNew(BroughtInbound brought) {
  if (brought.IsCores) TRY(checkPort(brought));
  dropComments(brought);
  json::value settings = TRY(read(brought.Settings)), stream = TRY(read(brought.StreamSettings));
  const json::value settingsBefore = settings, streamBefore = stream;
  if (settings.is_null()) settings = json::object();
  if (json::object* members = settings.if_object()) TRY(takeUsers(brought, *members, stream));
  completeStream(brought.Protocol, stream);
  if (brought.IsCores) admitAllApps(stream);
  replace(brought.Settings, settingsBefore, settings);
  replace(brought.StreamSettings, streamBefore, stream);
  return std::move(static_cast<Inbound&>(brought));
}

Result<Inbound> TranslateEdited(BroughtInbound brought) {
  dropComments(brought);
  json::value stream = TRY(read(brought.StreamSettings));
  const json::value before = stream;
  completeStream(brought.Protocol, stream);
  replace(brought.StreamSettings, before, stream);
  return std::move(static_cast<Inbound&>(brought));
}
