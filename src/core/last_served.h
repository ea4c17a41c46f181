// Keeps on disk what the core serves, so that it can be started while the database can't be read: its
// configuration, and who has joined or left since through live changes.
//
//   served.Keep(*run->Process->GetConfig());
//   served.Note({{.InboundID = 3, .Name = "ann"}});  // she is shut out, and stays so
//   const Config config = TRY(served.Read());
//
// Clients and inbounds have their names in the core (config/names.h) and are known by the ids of their rows,
// so that they pay for what they use then. The relays of the panel's own servers are left out. Thread-safe.
#pragma once

#include "base/mutex.h"
#include "base/process/environment.h"
#include "core/config/document.h"

namespace core {

class LastServed {
 public:
  explicit LastServed(const Environment& environment);

  // Replaces everything.
  Result<void> Keep(const Config& running);

  // Adds live changes. A user is in the form of CoreApi::AddUser, or nullopt if he has left; an inbound is
  // null if it was removed. A failure is logged.
  struct Change {
    std::int64_t InboundID = 0;
    std::string Name;  // "" for the inbound itself
    std::optional<json::object> User;
    std::shared_ptr<const InboundConfig> Inbound;
    People Rows;  // the traffic rows of those who come, by name
  };
  void Note(std::span<const Change> changes);

  // Fails with FileMissing if nothing has been kept yet.
  Result<Config> Read() const;

 private:
  const std::string path_;
  Mutex mutex_;
};

}  // namespace core
