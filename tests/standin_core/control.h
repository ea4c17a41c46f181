// Lets a test steer the stand-in core and see which calls it received. The test and the core each use this
// class in their own process, and share two files next to the executable: "standin.json" and "standin.log".
#pragma once

#include <functional>
#include <optional>

#include "base/json/json.h"

namespace standin {

// Overrides the behaviour of one command ("run", "test", "convert", "version", "x25519" ...) or API call
// ("AddInbound" ...).
struct Order {
  std::string Print;  // printed to standard output first, or to standard error if it begins with "panic: "
  std::optional<int> Status;  // exits the program with this status
  std::string Error;  // fails the call with this message
  int Code = 2;  // the gRPC status of that error; for "metrics" the HTTP status
  bool Hang = false;
  bool Disconnect = false;  // drops every connection to the API
  bool Always = false;  // applies to every use instead of only the next one
};

class Control {
 public:
  explicit Control(std::string folder) : folder_(std::move(folder)) {}

  // Queues an order for the command or call `name`.
  void Give(const std::string& name, const Order& order);

  // Removes all orders for `name`.
  void Forget(const std::string& name);

  // For the core: returns the next order for `name`, and removes it unless it applies always.
  std::optional<Order> Take(const std::string& name);

  // Adds bytes to a counter, such as "user>>>a>>>traffic>>>uplink", of the running core or of the next one.
  void Flow(const std::string& counter, std::int64_t bytes);

  // For the core: returns and clears what Flow has added.
  std::vector<std::pair<std::string, std::int64_t>> TakeFlows();

  // Stores any other value for the core, such as "online": {"a": {"192.0.2.1": 1700000000}}.
  void Set(const std::string& name, json::value value);

  // Returns null if the value is not set.
  json::value Get(const std::string& name) const;

  // Appends a line to the log. Does nothing unless a test has created the file.
  void Log(const std::string& line) const;

  std::vector<std::string> Lines() const;
  std::string LogPath() const { return folder_ + "/standin.log"; }

 private:
  json::object read() const;
  void change(const std::function<void(json::object&)>& edit) const;
  std::string path() const { return folder_ + "/standin.json"; }

  std::string folder_;
};

// For the core: prints the order's text, and exits if it has a status.
void Obey(const Order& order);

}  // namespace standin
