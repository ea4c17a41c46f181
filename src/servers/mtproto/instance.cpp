#include "servers/mtproto/instance.h"

#include <sys/socket.h>

#include "base/files/descriptor.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/protocols/credentials.h"

namespace servers::mtproto {
namespace {

struct ClientEntry {
  std::string Email;
  std::string Secret;
  std::string AdTag;
  bool Enable = false;
  std::int64_t TotalGB = 0;  // bytes

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ClientEntry::Email>("email"),     Key<&ClientEntry::Secret>("secret"),
        Key<&ClientEntry::AdTag>("adTag"),     Key<&ClientEntry::Enable>("enable"),
        Key<&ClientEntry::TotalGB>("totalGB"),
    };
    return fields;
  }
};

std::string usableAdTag(const std::string& text) {
  std::string tag = Trim(text);
  return CheckAdTag(tag) ? tag : "";
}

// The proxy refuses all clients if it can't read one of them.
Result<std::vector<Secret>> readSecrets(const json::value& settings, std::vector<std::string>& warnings) {
  std::vector<Secret> secrets;
  for (const json::value& element : Elements(settings, "clients")) {
    if (!element.is_object()) return Fail("mtproto: invalid settings: a client is not an object");
    ClientEntry client = TRY(FromJson<ClientEntry>(element.get_object()));
    if (!client.Enable || client.Secret.empty() || client.Email.empty()) continue;
    if (!IsFakeTLSSecret(client.Secret)) {
      warnings.push_back(fmt::format("client {} is left out: its secret is invalid", Quoted(client.Email)));
      continue;
    }
    secrets.push_back({.Email = std::move(client.Email),
                       .Text = std::move(client.Secret),
                       .AdTag = usableAdTag(client.AdTag),
                       .Quota = std::max<std::int64_t>(client.TotalGB, 0)});
  }
  std::ranges::stable_sort(secrets, {}, &Secret::Email);
  const auto repeated = std::ranges::unique(secrets, {}, &Secret::Email);
  secrets.erase(repeated.begin(), repeated.end());
  return secrets;
}

const char* everyAddress() {
  const Descriptor socket(::socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
  return socket ? "::" : "0.0.0.0";
}

// TOML knows fewer escapes than Quoted writes.
std::string tomlText(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += {'\\', c};
    else if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) quoted += fmt::format("\\u{:04X}", c);
    else quoted += c;
  }
  return quoted + "\"";
}

// Leaves out what is empty, 0 or false.
class Toml {
 public:
  void Section(std::string_view name) { text_ += fmt::format("\n[{}]\n", name); }

  void Add(std::string_view key, const std::string& value) {
    if (!value.empty()) AddRaw(key, tomlText(value));
  }
  void Add(std::string_view key, std::int64_t value) {
    if (value != 0) AddRaw(key, std::to_string(value));
  }
  void Add(std::string_view key, bool value) {
    if (value) AddRaw(key, "true");
  }
  void AddRaw(std::string_view key, std::string_view value) { text_ += fmt::format("{} = {}\n", key, value); }

  std::string Take() { return std::move(text_); }

 private:
  std::string text_;
};

void renderServer(Toml& toml, const MtprotoServer& server) {
  const MtprotoServer::Fronting& fronting = server.DomainFronting;
  if (!fronting.IP.empty() || fronting.Port > 0 || fronting.ProxyProtocol) {
    toml.Section("domain-fronting");
    toml.Add("host", fronting.IP);
    toml.Add("port", fronting.Port);
    toml.Add("proxy-protocol", fronting.ProxyProtocol);
  }
  if (server.RouteThroughXray && server.RouteXrayPort > 0) {
    toml.Section("network");
    toml.AddRaw("proxies", fmt::format("[\"socks5://127.0.0.1:{}\"]", server.RouteXrayPort));
  }
  if (server.ThrottleMaxConnections > 0) {
    toml.Section("throttle");
    toml.Add("max-connections", server.ThrottleMaxConnections);
  }
  if (server.PendingHandshakesMaxPerIP > 0) {
    toml.Section("defense.pending-handshakes");
    toml.Add("max-per-ip", server.PendingHandshakesMaxPerIP);
  }
}

void renderSecrets(Toml& toml, std::span<const Secret> secrets) {
  if (std::ranges::any_of(secrets, [](const Secret& secret) { return !secret.AdTag.empty(); })) {
    toml.Section("secret-ad-tags");
    for (const Secret& secret : secrets) toml.Add(tomlText(secret.Email), secret.AdTag);
  }
  for (const Secret& secret : secrets) {
    if (secret.Quota == 0) continue;
    toml.Section(fmt::format("secret-limits.{}", tomlText(secret.Email)));
    toml.Add("quota", QuotaText(secret.Quota));
  }
  toml.Section("secrets");
  for (const Secret& secret : secrets) toml.Add(tomlText(secret.Email), secret.Text);
}

}  // namespace

std::string Instance::BindTo() const { return JoinHostPort(Listen.empty() ? everyAddress() : Listen, Port); }

Result<Instance> InstanceFromInbound(const Inbound& inbound, std::vector<std::string>& warnings) {
  if (inbound.Protocol != "mtproto") return Fail("mtproto: inbound {} has another protocol", inbound.Id);
  const json::value settings = TRY(ParseJson(inbound.Settings.Text));
  auto server = TRY(MtprotoServerOf(settings));
  auto secrets = TRY(readSecrets(settings, warnings));
  return Instance{.Id = inbound.Id,
                  .Tag = inbound.Tag,
                  .Listen = inbound.Listen,
                  .Port = inbound.Port,
                  .Server = std::move(server),
                  .Secrets = std::move(secrets)};
}

std::string RenderConfig(const Instance& instance, const ApiAccess& api) {
  const MtprotoServer& server = instance.Server;
  Toml toml;
  toml.Add("bind-to", instance.BindTo());
  toml.Add("debug", server.Debug);
  toml.Add("proxy-protocol-listener", server.ProxyProtocolListener);
  toml.Add("prefer-ip", server.PreferIP);
  toml.Add("api-bind-to", fmt::format("127.0.0.1:{}", api.Port));
  toml.Add("api-token", api.Token);
  toml.Add("public-ipv4", server.PublicIPv4);
  toml.Add("public-ipv6", server.PublicIPv6);
  renderServer(toml, server);
  renderSecrets(toml, instance.Secrets);
  return toml.Take();
}

bool DifferOnlyInSecrets(const Instance& a, const Instance& b) {
  return a.BindTo() == b.BindTo() && a.Server == b.Server;
}

std::string QuotaText(std::int64_t bytes) { return fmt::format("{}B", bytes); }

}  // namespace servers::mtproto
