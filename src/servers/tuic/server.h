// The TUIC server of one inbound. It runs on a thread of its own, and its clients' traffic enters the core
// through the inbound's relay.
//
//   auto server = TRY(tuic::Server::Start(relay, instance));
//   server->UpdateUsers(changedInstance.Clients);
//   charge(server->CollectClientTraffic());
//
// Calls must not overlap; each may wait a moment for the server's thread.
#pragma once

#include "servers/client_ips.h"
#include "servers/relay/dial.h"
#include "servers/tuic/users.h"

namespace servers::tuic {

// Fails if a server couldn't start with the settings and address of the instance. Its port and its clients
// are not checked.
Result<void> CheckInstance(const Instance& instance);

class Server {
 public:
  // Fails if the clients, the certificate or another value can't be used, or the port is taken.
  static Result<std::unique_ptr<Server>> Start(const Relay& relay, const Instance& instance);

  // Like Close.
  ~Server();

  // Where it listens.
  net::Endpoint Local() const;

  // Another congestion controller holds for connections that begin from now on.
  void UpdateRuntimeSettings(const std::string& tag, const std::string& congestionControl,
                             const std::string& logLevel);

  // Takes the instance's certificate for connections that begin from now on. Fails if it can't be used, and
  // then keeps the one that it has.
  Result<void> UpdateCertificate(const Instance& instance);

  // Closes the connections of clients that are gone or have other details, and no others. The clients must be
  // valid.
  void UpdateUsers(std::span<const TuicClientSettings> clients);

  // Returns the emails of the clients that were active during this time.
  std::vector<std::string> GetActiveEmails(std::chrono::seconds window);

  // Adds from where the clients are connected now, and when each was last heard.
  void AddClientIPs(ClientIPs& clients);

  // Closes the client's connections from this address, which is written as AddClientIPs does.
  void EndFrom(const std::string& email, const std::string& address);

  // Returns the traffic since the last call. After Close it returns the last bytes.
  std::vector<ClientTrafficDelta> CollectClientTraffic();

  // Closes all connections. Idempotent.
  void Close();

 private:
  struct Parts;

  explicit Server(std::unique_ptr<Parts> parts);
  void onLoop(const std::function<void()>& work);

  const std::unique_ptr<Parts> parts_;
};

}  // namespace servers::tuic
