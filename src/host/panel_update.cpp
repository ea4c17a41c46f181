#include "host/panel_update.h"

#include <filesystem>

#include <sys/statvfs.h>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/child_process.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "model/meanings.h"
#include "store/panel/setting_keys.h"

namespace host {
namespace {

constexpr std::string_view developmentBuild = "dev+";

const char* channelName(bool development) { return development ? "dev" : "stable"; }

bool isNewer(const UpdateInfo& info) {
  if (info.Channel == "dev")
    return !info.LatestCommit.empty() &&
           (info.CurrentCommit.empty() || !info.LatestCommit.starts_with(info.CurrentCommit));
  if (!info.CurrentCommit.empty()) return !info.LatestVersion.empty();  // back to a release
  return version::Compare(info.LatestVersion, info.CurrentVersion).value_or(0) > 0;
}

// Where the service may not write to its own program, the updater runs in a service of its own.
Command commandFor(const std::string& updater, const std::string& channel) {
  struct statvfs files {};
  const bool isProtected = ::statvfs("/proc/self/exe", &files) == 0 && files.f_flag & ST_RDONLY;
  if (!isProtected || !Exists("/run/systemd/system")) return {.Program = updater, .Arguments = {channel}};
  return {
      .Program = "systemd-run",
      .Arguments = {"--quiet", "--collect", "--unit=tolvi-update", "--same-dir", "--property=Type=oneshot",
                    "--property=EnvironmentFile=-/etc/default/tolvi", updater, channel}};
}

}  // namespace

std::span<const Field> UpdateInfo::Fields() {
  static constexpr Field fields[] = {
      Key<&UpdateInfo::Channel>("channel"),
      Key<&UpdateInfo::CurrentVersion>("currentVersion"),
      Key<&UpdateInfo::LatestVersion>("latestVersion"),
      Key<&UpdateInfo::CurrentCommit>("currentCommit"),
      Key<&UpdateInfo::LatestCommit>("latestCommit"),
      Key<&UpdateInfo::UpdateAvailable>("updateAvailable"),
  };
  return fields;
}

std::span<const Field> UpdateStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&UpdateStatus::RunId>("runId"),
      Key<&UpdateStatus::State>("state"),
      Key<&UpdateStatus::ExitCode>("exitCode"),
      Key<&UpdateStatus::FinishedAt>("finishedAt").Means(InUnixMs),
  };
  return fields;
}

Result<UpdateInfo> PanelUpdate::GetUpdateInfo(const Context& context) {
  if (options_.Releases.empty()) return Fail("no source of releases");
  UpdateInfo info{.Channel = channelName(TRY(settings_.GetBool(store::DevelopmentChannelKey))),
                  .CurrentVersion = options_.Version};
  if (info.CurrentVersion.starts_with(developmentBuild))
    info.CurrentCommit = info.CurrentVersion.substr(developmentBuild.size());
  const json::value releases = TRY(ParseJson(TRY(documents_.Fetch(context, options_.Releases))));
  const json::value* latest = FindMember(releases, info.Channel);
  if (!latest) return Fail("the source of releases knows no channel {}", info.Channel);
  info.LatestVersion = FindText(*latest, "version");
  info.LatestCommit = FindText(*latest, "commit");
  info.UpdateAvailable = isNewer(info);
  return info;
}

UpdateStatus PanelUpdate::GetUpdateStatus() const {
  const auto text = ReadFile(options_.StatusFile);
  if (!text) return {};
  const auto status = FromJson<UpdateStatus>(*text);
  const bool finished = status && (status->State == "success" || status->State == "failed");
  return finished ? *status : UpdateStatus();
}

Result<std::string> PanelUpdate::StartUpdate() {
  return StartUpdateChannel(TRY(settings_.GetBool(store::DevelopmentChannelKey)));
}

Result<std::string> PanelUpdate::StartUpdateChannel(bool development) {
  if (options_.Updater.empty()) return Fail("no updater installed");
  if (updating_.exchange(true)) return Fail("a panel update is already in progress");
  std::error_code missing;
  std::filesystem::remove(options_.StatusFile, missing);
  const std::string runId = std::to_string(clock_());
  const auto task = [=, this](const Context& context) {
    run(context, runId, channelName(development));
    updating_ = false;
  };
  if (tasks_.Start("panel update", task)) return runId;
  updating_ = false;
  return Fail("the panel has no thread left for the update");
}

void PanelUpdate::run(const Context& context, const std::string& runId, const std::string& channel) {
  const auto finished = RunCommand(context, commandFor(options_.Updater, channel));
  const bool updated = finished && finished->Status == 0;
  if (!finished) logger::Error("panel update: {}", finished.error().Text);
  else if (!updated) logger::Error("panel update: {}: {}", finished->Describe(), Trim(finished->Errors));

  const UpdateStatus status{.RunId = runId,
                            .State = updated ? "success" : "failed",
                            .ExitCode = finished ? finished->Status : -1,
                            .FinishedAt = clock_()};
  // A panel on PostgreSQL may have no folder yet.
  auto written = MakeFolder(std::filesystem::absolute(options_.StatusFile).parent_path());
  if (written) written = WriteFile(options_.StatusFile, ToJson(status).Text);
  if (!written) logger::Error("panel update: {}", written.error().Text);
  if (updated && hooks_.Updated) hooks_.Updated();
}

}  // namespace host
