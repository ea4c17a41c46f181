#include "outbounds/vpn/warp.h"

#include <climits>

#include <unistd.h>

#include "base/json/json_members.h"
#include "base/logging/logger.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "base/time/time_zone.h"
#include "net/url.h"
#include "outbounds/vpn/masque_key.h"
#include "store/panel/setting_keys.h"

namespace outbounds {
namespace {

constexpr const char* registrations = "/v0a4005/reg";
constexpr const char* masqueRegistrations = "/v0a4471/reg";
constexpr std::size_t longestFreeLicense = 25;  // of the license that comes with a registration
constexpr std::size_t longestQuote = 1000;

const net::Header client = {"CF-Client-Version", "a-6.30-3596"};
const std::vector<net::Header> masqueClient = {{"CF-Client-Version", "a-6.35-4471"},
                                               {"User-Agent", "WARP for Android"}};

std::string hostName() {
  char name[HOST_NAME_MAX + 1] = "";
  return gethostname(name, sizeof name) == 0 ? name : "";
}

// Such as "2026-01-31T14:05:09.250Z".
std::string timestamp(UnixMs moment) {
  std::string text = FormatTime(moment, TimeZone::Utc());
  text.replace(text.find(' '), 1, "T");
  return fmt::format("{}.{:03}Z", text, moment % 1000);
}

Result<std::string> textIn(const json::value& registration, std::string_view key, std::string_view name) {
  const json::value* member = FindMember(registration, key);
  if (!member || !member->is_string()) return Fail("warp register: missing '{}' in response\n", name);
  return std::string(member->get_string());
}

}  // namespace

struct WarpService::Call {
  std::string Method;
  std::string Path;
  json::object Body;
  std::string Token;
  std::vector<net::Header> Headers;

  // Returns a text from WARP as errors may quote it.
  std::string Quote(std::string answer) const {
    Redact(answer, Token);
    Redact(answer, FindText(Body, "license"));
    return answer.substr(0, longestQuote);
  }
};

struct WarpService::Device {
  Credentials Data;
  json::value Config;

  json::object Result() const { return {{"config", Config}, {"data", json::value_from(Data)}}; }
};

Result<std::string> WarpService::GetWarpData() const { return sources_.Settings.GetString(store::WarpKey); }

Result<void> WarpService::DelWarpData() { return sources_.Settings.SetString(store::WarpKey, ""); }

Result<std::string> WarpService::GetWarpConfig(const Context& context) const {
  const Credentials credentials = TRY(load());
  return send(context, {.Method = "GET",
                        .Path = fmt::format("{}/{}", registrations, credentials.at("device_id")),
                        .Token = credentials.at("access_token")});
}

Result<std::string> WarpService::RegWarp(const Context& context, const std::string& privateKey,
                                         const std::string& publicKey) {
  const WireguardKeypair keys =
      privateKey.empty() ? GenerateWireguardKeypair() : WireguardKeypair{privateKey, publicKey};
  const Device device = TRY(registerDevice(context, keys.PrivateKey, keys.PublicKey));
  TRY(save(device.Data));
  return WrittenJson(device.Result());
}

Result<std::string> WarpService::SetWarpLicense(const Context& context, const std::string& license) {
  const Credentials credentials = TRY(load());
  const Call call = {.Method = "PUT",
                     .Path = fmt::format("{}/{}/account", registrations, credentials.at("device_id")),
                     .Body = {{"license", license}},
                     .Token = credentials.at("access_token")};
  const std::string answer = TRY(send(context, call));
  const json::object account = TRY(ParseJsonObject(answer));
  const json::value* id = account.if_contains("id");
  if (!id || !id->is_string())
    return Fail("warp set license failed: unexpected response: {}", call.Quote(answer));
  Credentials now = TRY(load());
  if (now.at("device_id") != credentials.at("device_id"))
    return Fail("the WARP device was replaced meanwhile; set the license again\n");
  now["license_key"] = license;
  return save(now);
}

Result<std::string> WarpService::ChangeWarpIP(const Context& context) {
  if (!changing_.try_lock()) return Fail("the WARP address is being changed already\n");
  const LockGuard turn(changing_, std::adopt_lock);

  const std::string license = TRY(load())["license_key"];
  const bool keepsLicense = license.size() > longestFreeLicense;
  const WireguardKeypair keys = GenerateWireguardKeypair();
  Device device = TRY(registerDevice(context, keys.PrivateKey, keys.PublicKey));
  if (keepsLicense) device.Data["license_key"] = license;
  TRY(sources_.Template.UpdateWarpXraySetting(device.Data, device.Config));  // first, as it may refuse them
  TRY(save(device.Data));

  json::object result = device.Result();
  if (!keepsLicense) return WrittenJson(result);
  if (const auto applied = SetWarpLicense(context, license); !applied) {
    const std::string& reason = applied.error().Text;
    logger::Warning("ChangeWarpIP: failed to re-apply WARP license (key preserved in storage): {}", reason);
    result["warning"] = "failed to re-apply WARP license: " + reason;
  }
  return WrittenJson(result);
}

Result<std::string> WarpService::RegWarpMasque(const Context& context) const {
  const std::string device = TRY(send(context, {.Method = "POST",
                                                .Path = masqueRegistrations,
                                                .Body = introduction(GenerateWireguardKeypair().PublicKey),
                                                .Headers = masqueClient}));
  const json::object registration = TRY(ParseJsonObject(device));
  const std::string id(FindText(registration, "id")), token(FindText(registration, "token"));
  if (id.empty() || token.empty()) return Fail("warp masque register: missing 'id' or 'token' in response\n");

  const MasqueKey key = TRY(MasqueKey::Generate());
  const std::string answer = TRY(send(context, {.Method = "PATCH",
                                                .Path = fmt::format("{}/{}", masqueRegistrations, id),
                                                .Body = {{"key_type", "secp256r1"},
                                                         {"tunnel_type", "masque"},
                                                         {"key", key.PublicKey},
                                                         {"name", hostName()}},
                                                .Token = token,
                                                .Headers = masqueClient}));
  const json::value enrolled = TRY(ParseJson(answer));
  const json::value& config = At(enrolled, "config");
  const json::value& peer = FirstOf(config, "peers");
  const std::string publicKey(FindText(peer, "public_key"));
  if (publicKey.empty()) return Fail("warp masque enroll: missing endpoint public key in response\n");

  json::array addresses;
  for (const char* family : {"v4", "v6"})
    if (const auto address = FindText(At(At(config, "interface"), "addresses"), family); !address.empty())
      addresses.emplace_back(address);
  return WrittenJson({{"privateKey", key.PrivatePem},
                      {"publicKey", publicKey},
                      {"address", std::move(addresses)},
                      {"endpoint", net::HostWithoutPort(FindText(At(peer, "endpoint"), "v4"))}});
}

Result<WarpService::Device> WarpService::registerDevice(const Context& context, const std::string& privateKey,
                                                        const std::string& publicKey) const {
  const std::string answer = TRY(
      send(context,
           {.Method = "POST", .Path = registrations, .Body = introduction(publicKey), .Headers = {client}}));
  const json::value registration = TRY(ParseJsonObject(answer));
  Credentials credentials = {{"private_key", privateKey}};
  credentials["device_id"] = TRY(textIn(registration, "id", "id"));
  credentials["access_token"] = TRY(textIn(registration, "token", "token"));
  const json::value& account = At(registration, "account");
  if (!account.is_object()) return Fail("warp register: missing 'account' in response\n");
  credentials["license_key"] = TRY(textIn(account, "license", "account.license"));
  if (const json::value& clientId = At(At(registration, "config"), "client_id"); clientId.is_string())
    credentials["client_id"] = clientId.get_string();
  return Device{std::move(credentials), registration};
}

json::object WarpService::introduction(const std::string& publicKey) const {
  return {{"key", publicKey},
          {"tos", timestamp(sources_.Now())},
          {"type", "PC"},
          {"model", "tolvi"},
          {"name", hostName()}};
}

Result<std::string> WarpService::send(const Context& context, const Call& call) const {
  net::Request request{.Method = call.Method,
                       .Url = sources_.Api + call.Path,
                       .Headers = call.Headers,
                       .Proxy = sources_.Proxy(),
                       .AllowPrivate = true,  // the address is ours
                       .Time = std::chrono::seconds(15),
                       .BodyLimit = 10 << 20,
                       .LongBody = net::Request::IsCut};
  if (!call.Token.empty()) request.Headers.push_back({"Authorization", "Bearer " + call.Token});
  if (!call.Body.empty()) {
    request.Headers.push_back({"Content-Type", "application/json"});
    request.Body = CompactJson(call.Body);
  }
  auto answer = TRY(sources_.Http.Send(context, std::move(request)));
  if (answer.Status / 100 == 2) return std::move(answer.Body);

  const auto refusal = ParseJson(answer.Body);
  if (const std::string message(refusal ? FindText(FirstOf(*refusal, "errors"), "message") : "");
      !message.empty())
    return Fail("{}\n", call.Quote(message));
  return Fail("warp api {} {} returned status {}: {}", call.Method, call.Path, answer.Status,
              call.Quote(answer.Body));
}

Result<WarpService::Credentials> WarpService::load() const {
  Credentials credentials;
  for (const auto& [key, value] : TRY(ParseJsonObject(TRY(GetWarpData())))) {
    if (!value.is_string()) return Fail("warp: \"{}\" is not a string", std::string_view(key));
    credentials[key] = value.get_string();
  }
  if (credentials["access_token"].empty() || credentials["device_id"].empty())
    return Fail("warp not registered: missing access_token or device_id\n");
  return credentials;
}

Result<std::string> WarpService::save(const Credentials& credentials) {
  const std::string text = WrittenJson(json::value_from(credentials));
  TRY(sources_.Settings.SetString(store::WarpKey, text));
  return text;
}

}  // namespace outbounds
