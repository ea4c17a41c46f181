// PIA for the pages: sign in once, choose a server, and get a WireGuard key for an outbound.
//
// The account is kept in the setting "pia", without its password. Thread-safe.
#pragma once

#include "base/json/fields.h"
#include "outbounds/vpn/pia/catalog.h"
#include "store/panel/settings.h"

namespace outbounds {

struct PiaAccountView {
  std::string Username;
  std::string AccountHint;  // the name with stars in its middle

  static std::span<const Field> Fields();
};

struct PiaCountryView {
  std::string Code;

  static std::span<const Field> Fields();
};

struct PiaRegionView {
  std::string ID;
  std::string Name;

  static std::span<const Field> Fields();
};

struct PiaServerView {
  std::string Hostname;
  std::string IP;
  std::string RegionID;
  std::string RegionName;

  static std::span<const Field> Fields();
};

struct PiaServersView {
  std::vector<PiaRegionView> Regions;
  std::vector<PiaServerView> Servers;

  static std::span<const Field> Fields();
};

// What a WireGuard outbound needs.
struct PiaKeyView {
  std::string Tag;
  std::string Hostname;
  std::string SecretKey;
  std::string Address;
  std::string PublicKey;
  std::string Endpoint;

  static std::span<const Field> Fields();
};

class PiaService {
 public:
  struct Sources {
    store::Settings& Settings;
    const ::Codec& Codec;
    const net::HttpClient& Http;
    std::string KeysFolder;  // with "pia-servers.pem", which signs the list, and "pia-authority.pem"
    Clock Now;
    std::string Tokens;  // the URL where PIA exchanges a password for a token
    std::string Servers;  // the URL of PIA's list of servers
    std::uint16_t KeyPort = 1337;  // where every WireGuard server registers keys
  };
  explicit PiaService(Sources sources);

  Result<PiaAccountView> Login(const Context& context, const std::string& username,
                               const std::string& password);

  // Returns nullopt without an account.
  Result<std::optional<PiaAccountView>> GetPiaData();

  Result<void> DelPiaData();

  Result<std::vector<PiaCountryView>> GetCountries(const Context& context);
  Result<PiaServersView> GetServers(const Context& context, const std::string& country);

  // Makes a new key and registers it with the server, which is given by its host name or its tag.
  Result<PiaKeyView> AddKey(const Context& context, const std::string& server);

 private:
  struct Account;

  Result<std::optional<Account>> load();
  Result<std::string> seal(const Account& account) const;
  Result<std::string> readKey(const std::string& file) const;

  const Sources sources_;
  PiaCatalog catalog_;
};

}  // namespace outbounds
