// NordVPN: lists its WireGuard servers, and keeps the private key with which an account connects to them in
// the setting "nord". Thread-safe.
#pragma once

#include "net/http_client.h"
#include "store/panel/settings.h"

namespace outbounds {

class NordService {
 public:
  // `api` is the address of NordVPN's public API.
  NordService(store::Settings& settings, const net::HttpClient& http, std::string api)
      : settings_(settings), http_(http), api_(std::move(api)) {}

  // Returns the countries that have WireGuard servers, as NordVPN's JSON.
  Result<std::string> GetCountries(const Context& context) const;

  // Returns the WireGuard servers of a country, as NordVPN's JSON.
  Result<std::string> GetServers(const Context& context, const std::string& countryId) const;

  // Stores the private key and returns what GetNordData does then.
  Result<std::string> SetKey(const std::string& privateKey);

  // Fetches the account's private key with an access token, and stores both. Returns what GetNordData does
  // then.
  Result<std::string> GetCredentials(const Context& context, const std::string& accessToken);

  // Returns the stored "private_key" and "token" as a JSON object, or "" if there are none.
  Result<std::string> GetNordData() const;

  Result<void> DelNordData();

 private:
  Result<std::string> get(const Context& context, const std::string& target,
                          std::vector<net::Header> headers = {}) const;
  Result<std::string> save(const std::string& privateKey, const std::string& accessToken);

  store::Settings& settings_;
  const net::HttpClient& http_;
  const std::string api_;
};

}  // namespace outbounds
