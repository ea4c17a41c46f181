/*
 * Brings geofiles up to date in two stages: download and check in a private folder, then swap
 * under the core's turn. UpdateGeofile groups the wanted entries by repository, and Staging finds
 * the tag of each repository's latest release, fetches the assets that changed and compares them
 * with their published checksums. Only then does install take core.Turn, replace the files and
 * restart the core, so slow downloads don't hold up others who need the turn. FetchMissing takes
 * the same path for one file, but installs it only if it is still absent.
 */
#include "host/upkeep/geofiles.h"

#include <map>

#include <fmt/chrono.h>
#include <sys/stat.h>
#include <utime.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "host/upkeep/replacement.h"

namespace host {
namespace {

constexpr const char* stagedGeofile = "geofile-";
constexpr std::string_view tagMarker = "/releases/download/";
constexpr std::size_t largestGeofile = 1 << 30;

// FileName is the name in the core's folder and Asset the name in the release. They can differ, as
// repositories share asset names: geoip_IR.dat and geoip_RU.dat are both published as geoip.dat.
struct GeofileEntry {
  const char* FileName;
  const char* Repo;
  const char* Asset;
};

constexpr const char* generalRules = "Loyalsoldier/v2ray-rules-dat";
constexpr const char* iranRules = "Chocolate4U/Iran-v2ray-rules";
constexpr const char* russiaRules = "runetfreedom/russia-v2ray-rules-dat";

// Sorted by file name. Each repository also publishes a .sha256sum of the asset.
constexpr GeofileEntry geofileSources[] = {
    {"geoip.dat", generalRules, "geoip.dat"},     {"geoip_IR.dat", iranRules, "geoip.dat"},
    {"geoip_RU.dat", russiaRules, "geoip.dat"},   {"geosite.dat", generalRules, "geosite.dat"},
    {"geosite_IR.dat", iranRules, "geosite.dat"}, {"geosite_RU.dat", russiaRules, "geosite.dat"},
};

std::string latestUrl(const Downloads& downloads, const GeofileEntry& entry) {
  return fmt::format("{}/releases/latest/download/{}", downloads.RepositoryUrl(entry.Repo), entry.Asset);
}

// Gives nothing for a missing or malformed header, and setTime then leaves the file's time alone.
// The text must end right after GMT, and timegm reads the fields as UTC whatever the server's zone
// is.
std::optional<std::time_t> lastModified(const net::Response& response, const std::string& url) {
  const std::string text(response.GetHeader("Last-Modified"));
  if (text.empty()) return {};
  std::tm time{};
  if (const char* end = ::strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &time); end && !*end)
    return ::timegm(&time);
  logger::Warning("Failed to parse Last-Modified header for {}: {} is not a date", url, Quoted(text));
  return {};
}

// A file carries the time of its release, so that the next update can ask for changes since then.
void setTime(const std::string& path, std::optional<std::time_t> time) {
  if (!time) return;
  const utimbuf times{.actime = *time, .modtime = *time};
  if (::utime(path.c_str(), &times) != 0)
    logger::Warning("Failed to update modification time for {}: {}", path, std::strerror(errno));
}

// A verified download that waits to replace the installed file.
struct StagedGeofile {
  std::string DestPath;
  std::string StagePath;
};

// The downloads of one update.
class Staging {
 public:
  Staging(const Context& context, const Downloads& downloads, std::string installedIn, std::string stagedIn)
      : context_(context),
        downloads_(downloads),
        installedIn_(std::move(installedIn)),
        stagedIn_(std::move(stagedIn)) {}

  // Returns the changed files among the entries of one repository, which all come from one release.
  Result<std::vector<StagedGeofile>> StageGeofileRelease(const std::vector<GeofileEntry>& entries) const {
    // The entries must not be empty and must share one repository, as the first one stands for
    // all. The tag is looked up once and goes into each URL, so a release that is published
    // meanwhile can't mix with this one. Any failure drops the files staged so far.
    const std::string repository = downloads_.RepositoryUrl(entries.front().Repo);
    const auto tag = TRY(Wrap(resolveGeofileTag(latestUrl(downloads_, entries.front())),
                              "Error resolving Geofile release from {}", repository));
    std::vector<StagedGeofile> staged;
    for (const GeofileEntry& entry : entries) {
      const std::string url = fmt::format("{}{}{}/{}", repository, tagMarker, tag, entry.Asset);
      const StagedGeofile file{installedIn_ + "/" + entry.FileName, stagedIn_ + "/" + entry.FileName};
      const auto changed =
          TRY(Wrap(stageGeofile(url, entry.Asset, file), "Error downloading Geofile '{}'", entry.FileName));
      if (changed) staged.push_back(file);
    }
    return staged;
  }

 private:
  Result<std::string> resolveGeofileTag(const std::string& url) const {
    // The redirect itself is the answer wanted here, so it isn't followed.
    const net::Response response =
        TRY(downloads_.Send(context_, {.Url = url, .Redirects = 0, .LongBody = net::Request::IsCut}));
    const std::string_view location = response.GetHeader("Location");
    if (location.empty())
      return Fail("expected a redirect to a tagged release, got HTTP {}", response.Status);
    // A location that ends in "/releases/download/v5/geoip.dat" leaves "v5/geoip.dat" after the
    // marker, and the tag is "v5". Without the marker the rest is empty and has no slash, so it
    // fails in the same check as an empty tag.
    const std::size_t marker = location.find(tagMarker);
    const std::string_view rest = marker == location.npos ? "" : location.substr(marker + tagMarker.size());
    const std::size_t end = rest.find('/');
    if (end == 0 || end == rest.npos) return Fail("unexpected release redirect {}", Quoted(location));
    return std::string(rest.substr(0, end));
  }

  // Returns false if the installed file is up to date.
  Result<bool> stageGeofile(const std::string& url, const char* asset, const StagedGeofile& file) const {
    net::Request request{.Url = url, .Time = {}, .BodyLimit = largestGeofile, .File = file.StagePath};
    // Without an installed file, or with one whose time isn't positive, the request has no
    // condition and asks for the whole file.
    if (struct stat status{}; ::stat(file.DestPath.c_str(), &status) == 0 && status.st_mtime > 0)
      request.Headers.push_back(
          {"If-Modified-Since", fmt::format("{:%a, %d %b %Y %H:%M:%S} GMT", fmt::gmtime(status.st_mtime))});
    const auto response = downloads_.Send(context_, std::move(request));
    // An error that names the staged path is taken for a failure to write the file, any other for
    // a failed transfer.
    if (!response && response.error().Text.contains(file.StagePath))
      return Wrap(response.error(), "Failed to save Geofile {}", file.StagePath);
    if (!response) return Wrap(response.error(), "Failed to download Geofile from {}", url);
    if (response->Status == 304) {
      // The installed file is kept, but takes the time in this answer, if there is one, for the
      // next If-Modified-Since.
      setTime(file.DestPath, lastModified(*response, url));
      return false;
    }
    if (response->Status != 200)
      return Fail("Failed to download Geofile from {}: received status code {}", url, response->Status);
    TRY(verify(url, asset, file.StagePath));
    setTime(file.StagePath, lastModified(*response, url));
    return true;
  }

  Result<void> verify(const std::string& url, const char* asset, const std::string& path) const {
    const auto digests =
        TRY(Wrap(downloads_.FetchDigests(context_, url + ".sha256sum"), "download geofile checksum"));
    const std::string expected = TRY(ParseGeofileDigest(digests, asset));
    const std::string computed = TRY(Sha256OfFile(path));
    if (computed == expected) return {};
    return Fail(
        "does not match the published SHA-256 checksum, so the download is corrupted or has been tampered "
        "with (expected {}, got {})",
        expected, computed);
  }

  const Context& context_;
  const Downloads& downloads_;
  const std::string installedIn_;
  const std::string stagedIn_;
};

// Adds a message to `failures` for each step that fails.
void install(InstalledCore& core, const std::vector<StagedGeofile>& files, const std::string& stagedIn,
             std::vector<std::string>& failures) {
  if (files.empty()) return;
  // Held from the first replaced file through the restart, so whoever takes the turn next doesn't
  // find the files half replaced.
  const LockGuard turn(core.Turn);
  // A configuration that is held back already may need these files, and others that are still missing.
  const bool mustStart = core.Running() && core.Reconcile();
  Replacement replacement(core, stagedIn);
  for (const StagedGeofile& file : files)
    if (const auto installed = replacement.Install(file.StagePath, file.DestPath); !installed)
      failures.push_back(
          fmt::format("Failed to install Geofile {}: {}", file.DestPath, installed.error().Text));
  if (replacement.IsEmpty() || !core.Exists()) return;
  // If the core ran with the stored configuration, the replacement's own Restart can put the old
  // files back. Otherwise a failed start may have another cause, so the new files stay and the
  // message says that they were updated.
  if (const auto started = mustStart ? replacement.Restart("release") : core.Restart(); !started)
    failures.push_back(fmt::format("{}Failed to start Xray: {}", mustStart ? "" : "Updated Geofiles but ",
                                   started.error().Text));
}

Result<PrivateFolder> createStagingFolder(const std::string& parent) {
  TRY(MakeFolder(parent));
  return PrivateFolder::CreateIn(parent, stagedGeofile);
}

}  // namespace

std::span<const Field> GeodataSource::Fields() {
  static constexpr Field fields[] = {Key<&GeodataSource::URL>("url"), Key<&GeodataSource::File>("file")};
  return fields;
}

// "geoip_IR.dat" passes; ".dat", "a..b.dat", "x/y.dat" and "GEOIP.DAT" don't. The parameter is an
// unsigned char because isalnum is undefined for negative values.
bool IsValidGeofileName(std::string_view name) {
  const auto fits = [](unsigned char c) { return std::isalnum(c) || c == '.' || c == '_' || c == '-'; };
  return name.ends_with(".dat") && name != ".dat" && !name.contains("..") && std::ranges::all_of(name, fits);
}

// A word must equal a known name exactly, so nothing else from the complaint gets into a path. The
// first such word whose file is absent wins.
std::string MissingGeofile(const std::string& folder, std::string_view complaint) {
  for (const std::string_view word : WordsOf(complaint))
    for (const GeofileEntry& entry : geofileSources)
      if (word == entry.FileName && !Exists(fmt::format("{}/{}", folder, word))) return entry.FileName;
  return "";
}

Result<std::string> ParseGeofileDigest(std::string_view text, std::string_view asset) {
  for (const std::string_view line : LinesOf(text)) {
    const auto fields = WordsOf(line);
    if (fields.size() != 2) continue;
    // Cuts a binary mark or a folder: "*geoip.dat" and "./geoip.dat" both give "geoip.dat". With
    // neither, find_last_of gives npos, and adding 1 wraps to 0, which keeps the whole field.
    if (fields[1].substr(fields[1].find_last_of("*/") + 1) != asset) continue;
    // In lower case because verify compares texts, and Sha256OfFile gives lower case.
    const std::string digest = LowerAscii(fields[0]);
    // A digest of 32 bytes is 64 hex digits. The first line for the asset decides, so a malformed
    // one fails even if a good one follows.
    if (digest.size() == 64 && HexDecode(digest)) return digest;
    return Fail("geofile checksum: malformed SHA-256 entry for {}", asset);
  }
  return Fail("geofile checksum: no SHA-256 entry for {}", asset);
}

std::vector<GeodataSource> Geofiles::StandardGeodataSources() const {
  std::vector<GeodataSource> sources;
  for (const GeofileEntry& entry : geofileSources)
    sources.push_back({.URL = latestUrl(downloads_, entry), .File = entry.FileName});
  return sources;
}

Result<void> Geofiles::UpdateGeofile(const Context& context, const std::string& fileName) {
  // "geoip_IR.dat" gives one group with one entry, and "" gives three groups of two. An unknown
  // name leaves the map empty.
  std::map<std::string, std::vector<GeofileEntry>> byRepository;
  for (const GeofileEntry& entry : geofileSources)
    if (fileName.empty() || fileName == entry.FileName) byRepository[entry.Repo].push_back(entry);
  if (byRepository.empty()) return Fail("Invalid geofile name: {} not in allowlist", Quoted(fileName));

  const auto folder =
      TRY(Wrap(createStagingFolder(core_.GeodataFolder), "Failed to create staging folder for Geofiles"));
  const Staging staging(context, downloads_, core_.GeodataFolder, folder.Path());
  std::vector<StagedGeofile> files;
  std::vector<std::string> failures;
  // Each repository succeeds or fails by itself: one that fails adds its message, and the files of
  // the others still go to install.
  for (const auto& [repository, entries] : byRepository) {
    const auto staged = staging.StageGeofileRelease(entries);
    if (staged) files.insert(files.end(), staged->begin(), staged->end());
    else failures.push_back(staged.error().Text);
  }
  install(core_, files, folder.Path(), failures);
  if (!failures.empty()) return Fail("{}", Join(failures, "\r\n"));
  return {};
}

Result<void> Geofiles::FetchMissing(const Context& context, const std::string& fileName) {
  // Unlike in UpdateGeofile, "" matches nothing here.
  const auto entry = std::ranges::find(geofileSources, fileName, &GeofileEntry::FileName);
  if (entry == std::end(geofileSources)) return Fail("{} has no known source", Quoted(fileName));
  const auto folder = TRY(createStagingFolder(core_.GeodataFolder));
  const Staging staging(context, downloads_, core_.GeodataFolder, folder.Path());
  const auto staged = TRY(staging.StageGeofileRelease({*entry}));
  const LockGuard turn(core_.Turn);
  // Looks again under the turn, as another call may have installed the file during the download;
  // that one is kept.
  for (const StagedGeofile& file : staged)
    if (!Exists(file.DestPath)) TRY(Replacement(core_, folder.Path()).Install(file.StagePath, file.DestPath));
  std::ignore = core_.Reconcile();  // it may lack another one, which the core's status tells
  return {};
}

void Geofiles::RemoveLeftovers() const { RemoveInterruptedReplacements(core_.GeodataFolder, stagedGeofile); }

}  // namespace host
