// One run of the core: its configuration file, its process, what it said and how it ended.
//
// Start and Stop are for one thread at a time; any thread may ask. Destroying it ends the core.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

#include "base/child_process.h"
#include "base/environment.h"
#include "core/config/document.h"
#include "core/program/log_writer.h"

namespace core {

inline constexpr ErrorKind XrayNotRunning;

class Process {
 public:
  // A trial core has a configuration file of its own, which Stop deletes. `crashed` hears of an end that
  // nobody asked for; it must neither wait nor restart.
  using Crashed = std::function<void(const Error&)>;
  Process(const Environment& environment, Config config, Crashed crashed = {}, std::string configPath = "");
  ~Process();

  Result<void> Start();
  Result<void> Stop();
  bool WaitForEnd(std::chrono::milliseconds time);

  bool IsRunning() const;
  std::optional<Error> GetErr() const;  // why it couldn't start, or how it ended unasked
  std::string GetResult() const;  // the last line that explains it, else that error
  std::string GetXrayVersion() const;  // "Unknown" until started
  std::int64_t GetAPIPort() const;  // 0 without an inbound "api"
  std::chrono::seconds GetUptime() const;

  std::shared_ptr<const Config> GetConfig() const;
  void SetConfig(Config config);  // what the core was changed to
  Result<void> PersistConfig() const;

 private:
  Result<void> start();
  void ended(const Finished& finished);
  void refreshVersion();
  std::string configPath() const;

  const Environment& environment_;
  const Crashed crashed_;
  const std::string ownConfigPath_;
  const std::chrono::steady_clock::time_point made_ = std::chrono::steady_clock::now();
  LogWriter output_;

  mutable std::mutex mutex_;
  std::condition_variable finished_;
  std::shared_ptr<const Config> config_;
  std::string version_ = "Unknown";
  std::optional<Error> error_;
  bool running_ = false;
  std::atomic<bool> intentionalStop_ = false;
  std::unique_ptr<ChildProcess> child_;  // last: its end is still told to the members above
};

}  // namespace core
