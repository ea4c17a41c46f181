#include "outbounds/vpn/providers_fixture.h"

#include <gtest/gtest.h>

#include "base/encoding/encoding.h"
#include "base/process/child_process.h"
#include "base/text/text.h"

namespace test {
namespace {

std::string openssl(std::vector<std::string> arguments, const std::string& input = "") {
  const Finished done =
      RunCommand({}, {.Program = "openssl", .Arguments = std::move(arguments), .Input = input}).value();
  if (done.Status) throw std::runtime_error(done.Errors);
  return done.Output;
}

json::object refusal(const std::string& message) {
  return {{"success", false}, {"errors", {json::object{{"code", 1000}, {"message", message}}}}};
}

bool isKey(std::string_view text) {
  const auto bytes = Base64Decode(text);
  return bytes && bytes->size() == 32;
}

// Real ones have their host only as common name, too.
net::KeyPair certificateOf(const std::string& host, const std::string& folder) {
  const std::string key = folder + "/tls.key", certificate = folder + "/tls.pem";
  openssl({"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
           "/CN=" + host, "-keyout", key, "-out", certificate});
  return {ReadFile(certificate).value(), ReadFile(key).value()};
}

}  // namespace

struct Providers::Asked {
  explicit Asked(const std::string& request) {
    const std::size_t end = request.find("\r\n\r\n");
    const auto words = Split(request.substr(0, request.find("\r\n")), ' ');
    Method = words.at(0);
    Path = words.at(1);
    Head = request.substr(0, end + 2);
    Body = request.substr(end + 4);
  }

  bool Has(const std::string& header) const { return Head.contains("\r\n" + header + "\r\n"); }

  std::string Query(const std::string& name) const {
    const std::size_t at = Path.find(name + "=");
    if (at == Path.npos) return {};
    const std::size_t begin = at + name.size() + 1;
    return UrlDecode(Path.substr(begin, Path.find('&', begin) - begin));
  }

  std::string Method, Path, Head, Body;
};

Providers::Providers() : piaCertificate_(certificateOf("berlin423", folder_.Path())) {
  openssl({"genrsa", "-out", folder_ / "list.key", "2048"});
  EXPECT_TRUE(MakeFolder(KeysFolder()));
  openssl({"rsa", "-in", folder_ / "list.key", "-pubout", "-out", KeysFolder() + "/pia-servers.pem"});
  EXPECT_TRUE(WriteFile(KeysFolder() + "/pia-authority.pem", piaCertificate_.CertificatePem));
}

void Providers::Refuse(const std::string& path, int status, const std::string& body,
                       const std::string& type) {
  const std::lock_guard lock(mutex_);
  refusals_[path] = {status, body, type};
}

void Providers::Relent() {
  const std::lock_guard lock(mutex_);
  refusals_.clear();
}

int Providers::Requests(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return static_cast<int>(std::ranges::count_if(paths_, [&](auto& asked) { return asked.contains(path); }));
}

void Providers::serve(Peer& peer) {
  while (const auto text = peer.ReadRequest()) {
    const std::lock_guard lock(mutex_);
    const Asked request(*text);
    paths_.push_back(request.Path);
    Answer made = answer(request);
    for (const auto& [path, refused] : refusals_)
      if (request.Path.contains(path)) made = refused;
    peer.Write(HttpAnswer(made.Body, fmt::format("{} X", made.Status),
                          fmt::format("Content-Type: {}\r\nLocation: /elsewhere\r\n", made.Type)));
  }
}

Providers::Answer Providers::answer(const Asked& request) {
  if (request.Path.starts_with("/v0a")) return warp(request);
  if (request.Path.starts_with("/v1/") || request.Path.starts_with("/v2/")) return nord(request);
  return pia(request);
}

Providers::Answer Providers::warp(const Asked& request) {
  const json::value body = ParseJson(request.Body).value_or(nullptr);
  const auto parts = Split(request.Path, '/');  // "", version, "reg", id, "account"
  const bool masque = parts.at(1) == "v0a4471";
  if (request.Method != "GET" && !request.Has("Content-Type: application/json"))
    return {400, CompactJson(refusal("Invalid content type"))};
  if (request.Method == "POST") {
    if (!request.Has(masque ? "CF-Client-Version: a-6.35-4471" : "CF-Client-Version: a-6.30-3596"))
      return {403, "<html>blocked</html>", "text/html"};
    if (!isKey(FindText(body, "key")) || FindText(body, "tos").size() != 24)
      return {400, CompactJson(refusal("Invalid public key"))};
    const std::string id = fmt::format("device-{}", Devices.size() + 1);
    Devices[id] = {"token-of-" + id, std::string(FindText(body, "key")), "free-license-of-" + id};
    const json::object config = {
        {"client_id", "AQID"},
        {"interface", {{"addresses", {{"v4", fmt::format("172.16.0.{}", Devices.size())}, {"v6", "fd::1"}}}}},
        {"peers",
         {json::object{{"public_key", "peer-key"}, {"endpoint", {{"host", "engage.example:2408"}}}}}}};
    return {200, CompactJson({{"id", id},
                              {"token", Devices[id].Token},
                              {"account", {{"license", Devices[id].License}}},
                              {"config", config}})};
  }
  const auto device = Devices.find(parts.at(3));
  if (device == Devices.end() || !request.Has("Authorization: Bearer " + device->second.Token))
    return {401, CompactJson(refusal("Invalid bearer token"))};
  if (request.Method == "GET") return {200, CompactJson({{"key", device->second.Key}})};
  if (request.Method == "PUT") {
    if (FindText(body, "license") != License) return {400, CompactJson(refusal("Invalid license"))};
    device->second.License = License;
    return {200, CompactJson({{"id", "account-1"}})};
  }
  const auto der = Base64Decode(FindText(body, "key"));
  if (FindText(body, "key_type") != "secp256r1" || FindText(body, "tunnel_type") != "masque" || !der ||
      der->size() != 91)
    return {400, CompactJson(refusal("Invalid key"))};
  return {200, R"({"config": {"interface": {"addresses": {"v4": "172.16.0.2", "v6": ""}},
      "peers": [{"public_key": "masque-peer", "endpoint": {"v4": "162.159.198.1:0"}}]}})"};
}

Providers::Answer Providers::nord(const Asked& request) const {
  if (request.Path == "/v1/users/services/credentials") {
    if (!request.Has("Authorization: Basic " + Base64Encode("token:" + NordToken)))
      return {401, R"({"errors": {"message": "Unauthorized"}})"};
    return {200, R"({"id": 1, "nordlynx_private_key": "nord-private-key"})"};
  }
  if (request.Query("filters[servers_technologies][identifier]") != "wireguard_udp") return {400, "{}"};
  if (request.Path.starts_with("/v1/servers/countries")) return {200, R"([{"id": 81, "name": "Germany"}])"};
  return {200, fmt::format(R"({{"country": "{}"}})", request.Query("filters[country_id]"))};
}

Providers::Answer Providers::pia(const Asked& request) {
  if (request.Path == "/token") {
    const auto given = [&](const std::string& name, const std::string& value) {
      return request.Body.contains("name=\"" + name + "\"\r\n\r\n" + value + "\r\n");
    };
    if (request.Method != "POST" || !request.Head.contains("multipart/form-data")) return {400, "{}"};
    if (!given("username", PiaUser) || !given("password", PiaPassword)) return {401, "{}"};
    return {200, CompactJson({{"token", PiaToken}})};
  }
  if (request.Path == "/servers/v6") return {200, signedList(), "text/plain; charset=utf-8"};
  if (!request.Path.starts_with("/addKey?")) return {};
  if (request.Query("pt") != PiaToken) return {200, R"({"status": "ERROR", "message": "Login failed!"})"};
  if (!isKey(request.Query("pubkey"))) return {200, R"({"status": "ERROR", "message": "Bad key"})"};
  PiaKeys.insert(request.Query("pubkey"));
  return {200, CompactJson({{"status", "OK"},
                            {"peer_ip", "10.2.3.4"},
                            {"server_key", Base64Encode(std::string(32, 's'))},
                            {"server_ip", "127.0.0.1"},
                            {"server_port", 1337}})};
}

std::string Providers::signedList() const {
  const std::string signature = openssl({"dgst", "-sha256", "-sign", folder_ / "list.key"}, PiaList);
  std::string written = Base64Encode(signature);
  for (std::size_t at = 64; at < written.size(); at += 66) written.insert(at, "\r\n");
  return PiaList + "\n\n" + written + "\n";
}

}  // namespace test
