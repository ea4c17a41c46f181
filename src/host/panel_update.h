// Newer versions of the panel itself: which one there is, and the way to it.
//
// The release source is a JSON document: {"stable": {"version", "commit"}, "dev": {"version", "commit"}}.
#pragma once

#include "base/fields.h"
#include "base/tasks.h"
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
    std::string Version;  // of this panel, as GetPanelVersion answers it
    std::string Releases;  // address of the release source; "" for none
    std::string Updater;  // a program that replaces the panel's executable; "" for none
    std::string StatusFile;
  };
  struct Hooks {
    std::function<void()> Updated;  // the new executable waits to be started; must not wait for that
  };

  PanelUpdate(const store::Settings& settings, RemoteDocuments& documents, Clock clock, Options options,
              Hooks hooks)
      : settings_(settings),
        documents_(documents),
        clock_(std::move(clock)),
        options_(std::move(options)),
        hooks_(std::move(hooks)) {}

  Result<UpdateInfo> GetUpdateInfo();
  UpdateStatus GetUpdateStatus() const;  // of the last run

  // Returns at once with the run's id. The updater gets the channel as its argument.
  Result<std::string> StartUpdate();  // on the channel of the settings
  Result<std::string> StartUpdateChannel(bool development);

 private:
  void run(const Context& context, const std::string& runId, const std::string& channel);

  const store::Settings& settings_;
  RemoteDocuments& documents_;
  const Clock clock_;
  const Options options_;
  const Hooks hooks_;
  std::atomic<bool> updating_ = false;
  Tasks tasks_;  // ends first
};

}  // namespace host
