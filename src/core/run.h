// One run of the core, with the state that ends with it.
#pragma once

#include <array>
#include <atomic>
#include <cassert>
#include <memory>

#include "base/threads/guarded.h"
#include "core/config/egress_bridge.h"
#include "core/config/names.h"
#include "core/live/endings.h"
#include "core/live/floods.h"
#include "core/live/notes.h"
#include "core/live/router.h"
#include "core/program/process.h"

namespace core {

struct Run {
  // The configuration of the process must have names, see NamedAnew.
  Run(std::shared_ptr<core::Process> process, std::shared_ptr<Roster> served)
      : Process(std::move(process)),
        Names(Process->GetConfig()->Names),
        Served(std::move(served)),
        Router(Process->GetConfig()->RouterConfig),
        Endings([this] { return Process->GetConnections(); }, Served),
        Floods([this] { return Process->GetConnections(); }, Served) {
    assert(Names);
  }

  // Returns the configuration with the names that its clients have in this core.
  Config InCore(const Config& stored) const {
    Config config = Names->InCore(stored, std::bind_front(&Roster::FormerName, Served.get()));
    config.Names = Names;
    return config;
  }

  const std::shared_ptr<core::Process> Process;
  const std::shared_ptr<core::Names> Names;
  const std::shared_ptr<Roster> Served;
  core::Router Router;
  core::Endings Endings;
  core::Floods Floods;
  std::shared_ptr<CoreApi> Api;  // null without an API port
  LiveNotes Notes;
  std::atomic<bool> TellsOnline = false;  // this core has reported online users
  std::atomic<bool> LacksOnline = false;  // this core can't report online users
  std::atomic<int> MissedAnswers = 0;  // in a row
  std::array<std::atomic_flag, SpareBridges> OpenBridges;
};

// Keeps a flag set as long as this object lives.
class Raised {
 public:
  explicit Raised(std::atomic<bool>& flag) : flag_(flag) { flag_ = true; }
  ~Raised() { flag_ = false; }
  Raised(const Raised&) = delete;

 private:
  std::atomic<bool>& flag_;
};

// The latest run. Thread-safe.
class LatestRun {
 public:
  // Returns null before the first start.
  std::shared_ptr<Run> Get() const { return run_.Get(); }

  // Returns null while the core isn't running.
  std::shared_ptr<Run> Running() const {
    auto run = Get();
    return run && run->Process->IsRunning() ? run : nullptr;
  }

  // Like Running, for calls of the core's API.
  Result<std::shared_ptr<Run>> Reachable() const {
    auto run = Running();
    if (!run) return FailAs(XrayNotRunning, "xray is not running");
    if (!run->Api) return Fail("invalid Xray API port: {}", run->Process->GetAPIPort());
    return run;
  }

  void Set(std::shared_ptr<Run> run) { run_.Set(std::move(run)); }

  // Set until a new core has come up.
  std::atomic<bool> IsStarting = false;

 private:
  Guarded<std::shared_ptr<Run>> run_;
};

}  // namespace core
