// Cloudflare WARP: registers this panel as a device, and keeps the device's credentials in the setting
// "warp". Thread-safe.
#pragma once

#include "base/mutex.h"
#include "core/template/template.h"
#include "net/http_client.h"

namespace outbounds {

class WarpService {
 public:
  struct Sources {
    store::Settings& Settings;
    core::Template& Template;
    const net::HttpClient& Http;
    std::function<std::string()> Proxy;  // see net::Request::Proxy
    Clock Now;
    std::string Api;  // the address of WARP's API
  };
  explicit WarpService(Sources sources) : sources_(std::move(sources)) {}

  // Returns the credentials as a JSON object, or "" if no device is registered.
  Result<std::string> GetWarpData() const;

  // Forgets the device. WARP keeps it.
  Result<void> DelWarpData();

  // Returns what WARP has stored about the device, as its JSON.
  Result<std::string> GetWarpConfig(const Context& context) const;

  // Registers a device with this WireGuard key, or with a new one if it's empty, and stores its credentials.
  // Returns them as "data", and WARP's answer as "config".
  Result<std::string> RegWarp(const Context& context, const std::string& privateKey,
                              const std::string& publicKey);

  // Applies a license to the device's account. Returns what GetWarpData does then.
  Result<std::string> SetWarpLicense(const Context& context, const std::string& license);

  // Replaces the device by a new one, which gets another address, also in the template's outbound "warp".
  // WarpRotation calls this, and tells the core. Returns what RegWarp does, with a "warning" if the old
  // license could not be applied to the new device. Fails while another call of it is under way.
  Result<std::string> ChangeWarpIP(const Context& context);

  // Registers a device for MASQUE, and returns what an outbound needs to be that device: "privateKey",
  // "publicKey", "address" and "endpoint". Stores nothing.
  Result<std::string> RegWarpMasque(const Context& context) const;

 private:
  using Credentials = core::Template::WarpData;
  struct Call;
  struct Device;

  Result<Device> registerDevice(const Context& context, const std::string& privateKey,
                                const std::string& publicKey) const;
  json::object introduction(const std::string& publicKey) const;
  Result<std::string> send(const Context& context, const Call& call) const;
  Result<Credentials> load() const;
  Result<std::string> save(const Credentials& credentials);

  const Sources sources_;
  Mutex changing_;  // nobody waits for it
};

}  // namespace outbounds
