// Checks for a newer version of the panel and runs the updater. Thread-safe.
//
// The release source is a JSON document: {"stable": {"version", "commit"}, "dev": {"version", "commit"}}.
#pragma once

#include "base/json/fields.h"
#include "base/threads/tasks.h"
#include "host/remote_documents.h"
#include "store/panel/settings.h"

namespace host {

struct UpdateInfo {
  std::string Channel;  // "stable" or "dev"
  std::string CurrentVersion;
  std::string LatestVersion;
  std::string CurrentCommit;  // of a development build
  std::string LatestCommit;
  bool UpdateAvailable = false;

  static std::span<const Field> Fields();
};

struct UpdateStatus {
  std::string RunId;
  std::string State = "pending";  // "success" or "failed" once the run is over
  std::int64_t ExitCode = 0;
  UnixMs FinishedAt = 0;

  static std::span<const Field> Fields();
};

class PanelUpdate {
 public:
  struct Options {
    std::string Version;  // of this panel, as GetPanelVersion returns it
    std::string Releases;  // address of the release source; "" for none
    std::string Updater;  // a program that replaces the panel's executable; "" for none
    std::string StatusFile;
  };
  struct Hooks {
    std::function<void()> Updated;  // called after a successful update; must not block
  };

  PanelUpdate(const store::Settings& settings, RemoteDocuments& documents, Clock clock, Options options,
              Hooks hooks)
      : settings_(settings),
        documents_(documents),
        clock_(std::move(clock)),
        options_(std::move(options)),
        hooks_(std::move(hooks)) {}

  // Compares this version with the latest one of the configured channel. Fails if there is no release source.
  Result<UpdateInfo> GetUpdateInfo(const Context& context);

  // Returns the outcome of the last run. The state is "pending" during a run and if there has been none.
  UpdateStatus GetUpdateStatus() const;

  // Like StartUpdateChannel, with the channel from the settings.
  Result<std::string> StartUpdate();

  // Starts the updater in the background, with "dev" or "stable" as its argument, and returns the run's id.
  // Fails if there is no updater or an update is in progress.
  Result<std::string> StartUpdateChannel(bool development);

 private:
  void run(const Context& context, const std::string& runId, const std::string& channel);

  const store::Settings& settings_;
  RemoteDocuments& documents_;
  const Clock clock_;
  const Options options_;
  const Hooks hooks_;
  std::atomic<bool> updating_ = false;
  Tasks tasks_;  // last, so that its threads are joined first
};

}  // namespace host
