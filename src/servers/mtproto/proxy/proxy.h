// An MTProto proxy with fake TLS, for Telegram's apps. It runs on threads of its own.
//
//   auto proxy = TRY(Proxy::Start(config));
//   proxy->SetClients(changedList);
//
// Thread-safe.
#pragma once

#include "servers/mtproto/proxy/config.h"

namespace servers::mtproto {

struct Usage {
  std::int64_t Connections = 0;
  std::int64_t BytesIn = 0;  // that the client has sent since the proxy began to serve it
  std::int64_t BytesOut = 0;
};

class Proxy {
 public:
  // Fails if it can't listen.
  static Result<std::unique_ptr<Proxy>> Start(const Config& config, Clock now = SystemClock);

  // Where it listens.
  net::Endpoint Local() const;

  // Ends all connections.
  ~Proxy();

  // Clients with the same name and secret stay connected. The others are cut off.
  void SetClients(const ClientList& list);

  std::map<std::string, Usage> CurrentUsage();  // by name

  // Lets the client use its quota anew. Returns false if there is no such client.
  bool ResetQuota(const std::string& name);

 private:
  struct Parts;

  explicit Proxy(std::unique_ptr<Parts> parts);

  const std::unique_ptr<Parts> parts_;
};

}  // namespace servers::mtproto
