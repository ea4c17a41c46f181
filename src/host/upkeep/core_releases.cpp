/*
 * Lists the releases of the core and installs one of them. UpdateXray only waits: the work is done
 * by a background task, which concurrent callers share through update_. The task downloads into a
 * staging folder, compares the checksum, unpacks, and takes the core's turn only for the
 * replacement and the restart. A caller whose context ends stops waiting, while the task goes on.
 * The mutex guards the cached list and update_, and is not held during requests.
 */
#include "host/upkeep/core_releases.h"

#include <filesystem>

#include <sys/stat.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "base/logging/logger.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "host/upkeep/replacement.h"
#include "host/upkeep/zip_archive.h"

namespace host {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr const char* repository = "XTLS/Xray-core";
#if defined(__aarch64__)
constexpr const char* assetName = "Xray-linux-arm64-v8a.zip";
#else
constexpr const char* assetName = "Xray-linux-64.zip";
#endif
// Older releases are left out of the list, and as update accepts only versions from the list, they
// can't be installed either.
constexpr const char* oldestVersion = "26.6.27";
constexpr const char* stagingPrefix = ".xray-";

constexpr std::chrono::milliseconds listTime = 10s;
constexpr std::chrono::milliseconds listKeptFor = 15min;
constexpr std::size_t longestList = 64 << 20;
constexpr std::size_t largestFile = 200 << 20;  // packed or unpacked

const char* reasonOf(int status) {
  switch (status) {
    case 401: return "Unauthorized";
    case 403: return "Forbidden";
    case 404: return "Not Found";
    case 429: return "Too Many Requests";
    case 500: return "Internal Server Error";
    case 502: return "Bad Gateway";
    case 503: return "Service Unavailable";
    case 504: return "Gateway Timeout";
    default: return "no list of releases";
  }
}

tl::unexpected<Error> refusal(const net::Response& response) {
  // A body that isn't JSON counts as null and so has no message. The status must do then: 403
  // gives "GitHub API returned status 403: Forbidden".
  const json::value body = ParseJson(response.Body).value_or(nullptr);
  if (const std::string_view message = FindText(body, "message"); !message.empty())
    return Fail("GitHub API error: {}", message);
  return Fail("GitHub API returned status {}: {}", response.Status, reasonOf(response.Status));
}

Result<void> extractExecutable(const ZipArchive& archive, const std::string& path) {
  const auto extracted = archive.Extract("xray", path, largestFile);
  if (!extracted && extracted.error().Is(EntryTooLarge))
    return Fail("xray binary exceeds {} bytes", largestFile);
  TRY(extracted);
  // The extracted file needs the right to be executed before it takes the place of the running
  // core.
  if (::chmod(path.c_str(), 0755) != 0) return Fail("chmod {}: {}", path, std::strerror(errno));
  return {};
}

// The default routing rules need geoip.dat, so a first core wouldn't start without.
Result<void> extractMissingGeodata(const ZipArchive& archive, const std::string& folder) {
  for (const char* name : {"geoip.dat", "geosite.dat"}) {
    const std::string path = folder + "/" + name;
    // Files that exist are kept, so an update never overwrites geodata that was put there or
    // renewed separately. An archive without such a file is no error.
    if (Exists(path) || !archive.Has(name)) continue;
    TRY(MakeFolder(folder));
    TRY(archive.Extract(name, path, largestFile));
  }
  return {};
}

bool isReady(const std::shared_future<Result<void>>& outcome, std::chrono::milliseconds patience) {
  return outcome.wait_for(patience) == std::future_status::ready;
}

}  // namespace

// Takes the first line that begins with the label and skips those of other algorithms. The digest
// is put in lower case because downloadXRay compares it as text. Only its length is checked here;
// 64 characters that are no hexadecimal digits pass, but can't equal a computed checksum.
Result<std::string> ParseXrayDigestSHA256(std::string_view text) {
  constexpr std::string_view label = "SHA2-256=";
  for (const std::string_view written : LinesOf(text)) {
    const std::string line = Trim(written);
    if (!line.starts_with(label)) continue;
    const std::string digest = LowerAscii(Trim(line.substr(label.size())));
    if (digest.size() != 64) return Fail("xray checksum: malformed SHA2-256 entry in digest");
    return digest;
  }
  return Fail("xray checksum: no SHA2-256 entry in digest");
}

Result<std::vector<std::string>> CoreReleases::GetXrayVersions(const Context& context) const {
  const net::Request request{.Url = downloads_.CoreReleasesUrl(), .Time = listTime, .BodyLimit = longestList};
  const net::Response response = TRY(downloads_.Send(context, request));
  if (response.Status != 200) return refusal(response);
  const JsonAllowance allowance(longestList);
  const json::value releases = TRY(ParseJson(response.Body));
  if (!releases.is_array()) return Fail("the list of releases is not a JSON array");
  std::vector<std::string> versions;
  for (const json::value& release : releases.get_array()) {
    const std::string_view tag = FindText(release, "tag_name");
    // A tag that can't be compared counts as older and is left out. One equal to oldestVersion
    // stays.
    if (version::Compare(tag, oldestVersion).value_or(-1) >= 0) versions.emplace_back(tag);
  }
  return versions;
}

Result<std::vector<std::string>> CoreReleases::GetXrayVersionsCached(const Context& context) {
  UniqueLock lock(mutex_);
  // The limit is inclusive: a list fetched at 0 is still served at 900000 ms, and fetched anew at
  // 900001.
  if (cache_ && clock_() - cache_->FetchedAt <= listKeptFor.count()) return cache_->Versions;
  // The lock is released for the request, so that a slow answer doesn't hold up others who need
  // the mutex, such as those who begin an update. Two callers may therefore fetch at the same
  // time, and the later success is kept.
  lock.unlock();
  const auto versions = GetXrayVersions(context);
  lock.lock();
  // The cache is looked at again, as another call may have filled it meanwhile. After a failure an
  // old list is better than none; its FetchedAt stays, so the next call tries again.
  if (!versions && !cache_) return versions;
  if (versions) cache_ = {.Versions = *versions, .FetchedAt = clock_()};
  else logger::Warning("GetXrayVersionsCached: serving stale list: {}", versions.error().Text);
  return cache_->Versions;
}

// Waits in steps of 100 ms to notice the end of the caller's context. That gives up the waiting
// alone, since others may be waiting for the same update.
Result<void> CoreReleases::UpdateXray(const Context& context, const std::string& version) {
  const auto outcome = TRY(beginOrJoin(version));
  while (!isReady(outcome, 100ms)) TRY(context.Check());
  return outcome.get();
}

// One update downloads at a time: `update_`, which others join who want the same version. One that was
// cancelled may still be replacing the core; its successor waits for that with the core's turn.
Result<std::shared_future<Result<void>>> CoreReleases::beginOrJoin(const std::string& version) {
  const LockGuard lock(mutex_);
  // Only an unfinished update is joined. Asking again for a version after its update has ended,
  // well or not, starts a new one.
  if (update_ && !isReady(update_->Outcome, 0ms)) {
    if (update_->Version == version) return update_->Outcome;
    update_->Life.Cancel();
  }
  // Derived from the life of the tasks, so that it ends with them, and yet can be cancelled alone
  // when another version is wanted.
  const Context life = tasks_.Life().WithCancel();
  // A packaged_task can only be moved, so it is held by a pointer that the task's function can
  // copy. The version is captured by value, because the caller may be gone before the work is
  // done.
  const auto work =
      std::make_shared<std::packaged_task<Result<void>()>>([=, this] { return update(life, version); });
  update_ = {.Version = version, .Life = life, .Outcome = work->get_future()};
  if (tasks_.Start("core update", [work](const Context&) { (*work)(); })) return update_->Outcome;
  update_.reset();
  return Fail("the panel has no thread left for the download");
}

Result<void> CoreReleases::update(const Context& context, const std::string& version) {
  // Asks for the list itself, not for the cached one, which may be stale. The version has to be in
  // it literally before it becomes part of a download address.
  const std::vector<std::string> versions = TRY(GetXrayVersions(context));
  if (!std::ranges::count(versions, version))
    return Fail("xray version {} is not in the fetched release list", Quoted(version));

  TRY(MakeFolder(binFolder()));
  // Staging lies beside the executable and thus normally on the same file system, where a file can
  // be put in place by renaming it. The folder is removed on every return, so a failed update
  // leaves no archive behind.
  const PrivateFolder staging = TRY(PrivateFolder::CreateIn(binFolder(), stagingPrefix));
  const std::string download = staging.Path() + "/" + assetName;
  const std::string executable = staging.Path() + "/new";
  // The checksum is compared in this call, so nothing is unpacked from an archive that doesn't
  // match.
  TRY(downloadXRay(context, version, download));
  const ZipArchive archive = TRY(ZipArchive::Open(download));
  TRY(extractExecutable(archive, executable));

  // Taken only now, so that a download of minutes doesn't keep others from the core. It is held
  // until the restart is done, so that nobody who takes the turn meets a core that is half
  // replaced.
  const LockGuard turn(core_.Turn);
  TRY(extractMissingGeodata(archive, core_.GeodataFolder));
  Replacement replacement(core_, staging.Path());
  TRY(replacement.Install(executable, core_.Executable));
  return replacement.Restart("core");
}

// Writes the archive straight to the path and then compares its SHA-256 with the published one.
// The file stays there after a mismatch, so the caller must not use it unless this succeeds.
Result<void> CoreReleases::downloadXRay(const Context& context, const std::string& version,
                                        const std::string& path) const {
  const std::string url = fmt::format("{}/releases/download/{}/{}", downloads_.RepositoryUrl(repository),
                                      UrlEncode(version), assetName);
  // On a bad line it may take minutes. It ends when nothing comes any more.
  const auto response =
      downloads_.Send(context, {.Url = url, .Time = {}, .BodyLimit = largestFile, .File = path});
  if (!response && response.error().Is(net::TooLarge))
    return Fail("download xray: archive exceeds {} bytes", largestFile);
  if (!response) return Wrap(response.error(), "download xray");
  // Without this check, the page of an error would be taken for the archive and reported as a
  // wrong checksum.
  if (response->Status != 200) return Fail("download xray: unexpected HTTP {}", response->Status);

  const auto digests = TRY(Wrap(downloads_.FetchDigests(context, url + ".dgst"), "download xray checksum"));
  const std::string expected = TRY(ParseXrayDigestSHA256(digests));
  const std::string computed = TRY(Sha256OfFile(path));
  if (computed == expected) return {};
  return Fail(
      "Xray update aborted: the downloaded archive does not match the official SHA-256 checksum, so the "
      "image is corrupted or differs from the official release. Please exit and re-download the official "
      "image, then try again (expected {}, got {})",
      expected, computed);
}

// Looks in the folder and for the prefix that update uses for staging, so these have to be changed
// together.
void CoreReleases::RemoveLeftovers() const { RemoveInterruptedReplacements(binFolder(), stagingPrefix); }

std::string CoreReleases::binFolder() const { return fs::path(core_.Executable).parent_path(); }

}  // namespace host
