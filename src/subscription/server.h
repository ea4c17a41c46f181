// The subscription server: a listener and workers of its own, so that neither it nor the panel can stall the
// other. Call Start and Stop on one thread.
#pragma once

#include "base/threads/guarded.h"
#include "base/threads/tasks.h"
#include "subscription/site.h"
#include "web/server.h"
#include "web/server_tls.h"

namespace subscription {

class Server {
 public:
  Server(Site::Sources sources, Clock clock) : sources_(std::move(sources)), clock_(std::move(clock)) {}
  ~Server() { Stop(); }

  // Reads the settings and starts to serve, unless subscriptions are switched off or it has been started
  // already. A failure, such as a taken port, is logged and tried again every five seconds.
  void Start();

  // Gives running requests ten seconds to finish. The port stays open, so that clients who connect before the
  // next Start wait and aren't refused.
  void Stop();

  // Whether a port is open. Thread-safe.
  bool IsServing() const { return port_ != 0; }

  // Returns why subscriptions aren't served as the settings say, or why apps don't accept them, or "".
  // Thread-safe.
  std::string Trouble() const;

  // Returns the certificate that apps are shown. Nullopt if subscriptions are off, over plain HTTP or behind
  // a proxy, which has one of its own. Thread-safe.
  std::optional<net::ServedCertificate> Certificate() const;

  // Returns why apps are shown another certificate than the configured one, or "". Thread-safe.
  std::string CertificateTrouble() const;

  // Thread-safe.
  bool HoldsPort(std::int64_t port) const { return port == port_; }

 private:
  void tryToServe();
  Result<void> serve();
  Result<std::shared_ptr<web::ServerTls>> loadTls(const web::ServerTls::Files& files) const;
  Result<void> listen(const AllSetting& settings);
  void closeListener();
  void storeVisits();

  const Site::Sources sources_;
  const Clock clock_;

  std::shared_ptr<const web::Listener> listener_;
  std::string listensAt_;
  std::atomic<std::int64_t> port_ = 0;
  std::optional<WorkerPool> workers_;
  std::unique_ptr<web::Server> server_;
  std::string failure_;  // of the last attempt to serve, or ""
  Guarded<std::string> trouble_;
  Guarded<std::shared_ptr<web::ServerTls>> tls_;  // null for plain HTTP
  std::atomic<bool> isBehindProxy_ = false;  // which shows apps a certificate of its own
  std::optional<Tasks> upkeep_;  // present between Start and Stop
};

}  // namespace subscription
