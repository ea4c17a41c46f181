// One run of the core: its configuration file, its process, its output and how it ended.
//
// Start and Stop must not be called concurrently; the other methods are thread-safe. The destructor kills the
// core.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <optional>

#include "base/mutex.h"
#include "base/process/child_process.h"
#include "base/process/environment.h"
#include "base/threads/guarded.h"
#include "core/config/document.h"
#include "core/connections/run_connections.h"
#include "core/program/core_logs.h"
#include "core/program/log_writer.h"

namespace core {

inline constexpr ErrorKind XrayNotRunning;

// How a core ends that refuses its configuration.
inline constexpr std::string_view RefusedConfig = "exit status 1";

class Process {
 public:
  // Called on another thread when the core exits unexpectedly, unless it refused its configuration. Gets the
  // configuration that was running. Must not block or restart the core, which counts as running until then.
  using Crashed = std::function<void(const Error&)>;

  // `configPath` gives a temporary core a configuration file of its own, which Stop deletes; "" means the
  // panel's config.json. `environment` must outlive the object.
  Process(const Environment& environment, Config config, Crashed crashed = {}, std::string configPath = "");

  ~Process();

  // Writes the configuration file and starts the process. Doesn't wait until the core is ready.
  Result<void> Start();

  // Kills the core and waits up to 2 s for it to exit. Fails with XrayNotRunning if it isn't running.
  Result<void> Stop();

  // Returns whether the core has exited within `time`.
  bool WaitForEnd(std::chrono::milliseconds time);

  bool IsRunning() const;

  // Returns why the core couldn't be started or exited unexpectedly, or nullopt.
  std::optional<Error> GetErr() const { return error_.Get(); }

  // Returns the line of output that explains an exit (LogWriter::LastLine), or else the text of GetErr, or
  // "".
  std::string GetResult() const;

  // Returns "Unknown" before Start, and if the core didn't report a version.
  std::string GetXrayVersion() const { return version_.Get(); }

  // Returns 0 if the configuration has no inbound "api".
  std::int64_t GetAPIPort() const;

  std::chrono::seconds GetUptime() const;

  std::shared_ptr<const Config> GetConfig() const { return config_.Get(); }

  // Returns the connections that clients have to this core. They may outlive the object. Returns null before
  // Start, and for a temporary core.
  std::shared_ptr<Connections> GetConnections() const { return connections_.Get(); }

  // Returns the part of its descriptors that the core uses, from 0 to 1.
  double DescriptorsInUse() const;

  // Returns how many bytes of memory the core uses.
  std::int64_t MemoryInUse() const;

  // Returns how many ticks of the processors the core has used.
  std::int64_t ProcessorTime() const;

  // Records the configuration after a live change. Affects neither the core nor the file.
  void SetConfig(Config config);

  // Writes the recorded configuration to the file.
  Result<void> PersistConfig() const;

 private:
  Result<void> start();
  Result<Command> commandWith(const CoreLogs* logs) const;
  std::unique_ptr<CoreLogs> openLogs() const;
  void followLogs(int child);
  void ended(const Finished& finished);
  void refreshVersion();
  std::string configPath() const;

  const Environment& environment_;
  const Crashed crashed_;
  const std::string ownConfigPath_;
  const std::chrono::steady_clock::time_point made_ = std::chrono::steady_clock::now();
  LogWriter output_;
  Guarded<std::shared_ptr<const Config>> config_;
  Guarded<std::string> version_{"Unknown"};
  Guarded<std::optional<Error>> error_;
  Guarded<std::shared_ptr<RunConnections>> connections_;
  std::atomic<bool> intentionalStop_ = false;

  mutable Mutex mutex_;
  std::condition_variable finished_;
  bool running_ GUARDED_BY(mutex_) = false;
  std::unique_ptr<CoreLogs> logs_;  // ends after the core, whose records it takes
  std::unique_ptr<ChildProcess> child_ GUARDED_BY(mutex_);  // last, as its exit callback uses the rest
};

}  // namespace core
