// The running process that serves one MTProto inbound, and what the panel asks of it over its API on
// loopback. It dies with the panel, or is ended by the next one.
//
// Calls must not overlap. Each waits up to 3 s for an answer.
#pragma once

#include <atomic>

#include "base/process/child_process.h"
#include "net/http_client.h"
#include "servers/mtproto/instance.h"
#include "servers/traffic.h"

namespace servers::mtproto {

class Child {
 public:
  struct Options {
    std::string Program;
    std::string Command;  // with which it takes a configuration file
    std::string ConfigFile;  // written for the program, and removed at its end: it holds the secrets
    const net::HttpClient& Http;
  };

  // Fails if the program can't be run or ends at once, as it does if the port is taken.
  static Result<std::unique_ptr<Child>> Start(const Options& options, const Instance& instance);

  // Ends the program.
  ~Child();

  bool IsRunning() const { return process_->Running(); }

  // Lets clients come and go while the others stay connected. The instance must differ only in its secrets.
  // Returns false if the program doesn't take them.
  bool SetSecrets(const Instance& instance);

  // Returns the clients' traffic since the last call. A call that fails loses nothing.
  Result<std::vector<ClientTrafficDelta>> CollectClientTraffic();

  // Returns the clients that were connected when the traffic was last collected.
  const std::vector<std::string>& OnlineClients() const { return online_; }

  // Lets these clients use their quota anew. Ignores those that aren't this inbound's. Failures are ignored.
  void ResetQuotas(std::span<const std::string> emails) const;

  const Instance& Served() const { return instance_; }

  // Takes the inbound's new tag, which the program doesn't know.
  void SetTag(const std::string& tag) { instance_.Tag = tag; }

 private:
  struct Output;

  Child(const Options& options, Instance instance, ApiAccess api);
  Result<void> waitUntilServing();
  Result<net::Response> ask(const char* method, const std::string& path, std::string body = "") const;

  const Options options_;
  Instance instance_;
  const ApiAccess api_;
  std::map<std::string, MovedBytes> counted_;  // by email
  std::vector<std::string> online_;
  const std::shared_ptr<Output> output_;
  std::unique_ptr<ChildProcess> process_;
};

}  // namespace servers::mtproto
