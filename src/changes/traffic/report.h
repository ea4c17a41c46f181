// Tells another server, such as a shop's, what clients and inbounds have moved, if the settings ask for it.
// docs/api.md describes what arrives there.
//
//   report.Add(traffic);  // by whoever counts
//   report.Send(context);  // by a job of its own, as that server may be slow
//
// What hasn't arrived is owed: it is added up until the server takes it. Thread-safe.
#pragma once

#include <map>
#include <memory>

#include "base/mutex.h"
#include "core/readings/traffic.h"
#include "net/http_client.h"
#include "store/panel/settings.h"

namespace changes {

class TrafficReport {
 public:
  struct Sources {
    const store::Settings& Settings;
    std::function<Result<net::Response>(const Context& context, net::Request request)> Send;
  };

  // `clock` is the steady one.
  TrafficReport(Sources sources, Clock clock) : sources_(std::move(sources)), clock_(std::move(clock)) {}

  void Add(const core::CoreTraffic& traffic);

  // Waits up to 3 s. Logs the first of several failures.
  void Send(const Context& context);

  // Returns why nothing has arrived for a minute, or "".
  std::string Trouble() const;

  // Drops what is owed: the clients are others now.
  void Forget();

 private:
  // It is repeated as it was until the server answers, so that this can tell it from new figures.
  struct Message {
    std::string Key;
    std::string Body;
  };
  bool isWanted() const;
  std::shared_ptr<const Message> next();
  Result<void> send(const Context& context, const Message& message) const;

  const Sources sources_;
  const Clock clock_;

  mutable Mutex mutex_;
  std::map<std::string, MovedBytes> clients_ GUARDED_BY(mutex_);  // by email
  std::map<std::pair<bool, std::string>, MovedBytes> tags_ GUARDED_BY(mutex_);  // of inbounds if true
  std::shared_ptr<const Message> unanswered_ GUARDED_BY(mutex_);
  std::optional<UnixMs> failsSince_ GUARDED_BY(mutex_);
  std::string failure_ GUARDED_BY(mutex_);
};

}  // namespace changes
