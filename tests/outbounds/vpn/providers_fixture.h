// Stand-ins for WARP, NordVPN and PIA on loopback, over HTTPS. They refuse what the providers refuse.
//
//   test::Providers providers;
//   outbounds::NordService nord(settings, http, providers.Url());
//   providers.Refuse("/v1/users/services/credentials", 500, "broken");
#pragma once

#include <map>
#include <set>

#include "base/json/json.h"
#include "support/small_server.h"
#include "support/temporary_folder.h"
#include "support/trusted_certificate.h"

namespace test {

class Providers {
 public:
  Providers();

  std::string Url(const std::string& path = "") const {
    return fmt::format("https://localhost:{}{}", server_.Port(), path);
  }

  // From now on answers requests whose path contains `path` with this status and body.
  void Refuse(const std::string& path, int status, const std::string& body = "",
              const std::string& type = "application/json");

  // Answers all requests properly again.
  void Relent();

  // The requests so far whose path contains `path`.
  int Requests(const std::string& path);

  // A WARP device that is registered: its token, its key and its license.
  struct Device {
    std::string Token;
    std::string Key;
    std::string License;
  };
  std::map<std::string, Device> Devices;  // by id
  std::string License = "license-1234567890-abcdefgh";  // that WARP accepts

  const std::string NordToken = "nord-access-token";

  const std::string PiaUser = "p1234567", PiaPassword = "pass word";
  const std::string PiaToken = "pia-token-0123456789";
  std::string PiaList = R"({"groups": {"wg": [{"name": "wireguard", "ports": [1337]}]}, "regions": [
      {"id": "de_berlin", "name": "DE Berlin", "country": "DE", "geo": false, "offline": false,
       "servers": {"wg": [{"ip": "127.0.0.1", "cn": "berlin423"}, {"ip": "127.0.0.2", "cn": "berlin424"}]}},
      {"id": "austria", "name": "Austria", "country": "AT", "geo": true, "offline": false,
       "servers": {"wg": [{"ip": "127.0.0.3", "cn": "vienna401"}]}}]})";  // without its signature
  std::set<std::string> PiaKeys;  // registered with the server "berlin423"
  std::uint16_t PiaPort() const { return wireguardServer_.Port(); }

  // A folder with PIA's two public keys.
  std::string KeysFolder() const { return folder_ / "keys"; }

 private:
  struct Answer {
    int Status = 404;
    std::string Body;
    std::string Type = "application/json";
  };
  struct Asked;

  void serve(Peer& peer);
  Answer answer(const Asked& request);
  Answer warp(const Asked& request);
  Answer nord(const Asked& request) const;
  Answer pia(const Asked& request);
  std::string signedList() const;

  const TemporaryFolder folder_;
  const net::KeyPair certificate_ = net::SelfSigned({"localhost"}).value();
  const TrustedCertificate trusted_{certificate_};
  const net::KeyPair piaCertificate_;  // of "berlin423"
  std::mutex mutex_;
  std::vector<std::string> paths_;
  std::map<std::string, Answer> refusals_;
  SmallServer server_{[this](Peer& peer) { serve(peer); }, certificate_};
  SmallServer wireguardServer_{[this](Peer& peer) { serve(peer); }, piaCertificate_};
};

}  // namespace test
