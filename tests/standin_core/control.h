// What a test asks of the stand-in core, and what that core was asked: two files beside its executable,
// "standin.json" and "standin.log". Both sides use this class, each in its own process.
#pragma once

#include <functional>
#include <optional>

#include "base/json.h"

namespace standin {

// How one command ("run", "test", "convert", "version", "x25519" ...) or call ("AddInbound" ...) shall go
// instead of its usual way.
struct Order {
  std::string Print;  // goes to standard output first; "panic: ..." makes a crash
  std::optional<int> Status;  // ends the program
  std::string Error;  // fails a call with this text
  int Code = 2;  // and this gRPC status; for "metrics" the HTTP status
  bool Hang = false;
  bool Disconnect = false;  // drops every connection to the API
  bool Always = false;  // otherwise once
};

class Control {
 public:
  explicit Control(std::string folder) : folder_(std::move(folder)) {}

  void Give(const std::string& name, const Order& order);
  void Forget(const std::string& name);
  std::optional<Order> Take(const std::string& name);

  // Bytes that flow in the running core, or in the next one: "user>>>a>>>traffic>>>uplink".
  void Flow(const std::string& counter, std::int64_t bytes);
  std::vector<std::pair<std::string, std::int64_t>> TakeFlows();

  // Anything else, such as "online": {"a": {"192.0.2.1": 1700000000}}.
  void Set(const std::string& name, json::value value);
  json::value Get(const std::string& name) const;  // null when unset

  void Log(const std::string& line) const;  // only where a test has begun the log
  std::vector<std::string> Lines() const;
  std::string LogPath() const { return folder_ + "/standin.log"; }

 private:
  json::object read() const;
  void change(const std::function<void(json::object&)>& edit) const;
  std::string path() const { return folder_ + "/standin.json"; }

  std::string folder_;
};

// For the core: prints, and ends the program if told so.
void Obey(const Order& order);

}  // namespace standin
