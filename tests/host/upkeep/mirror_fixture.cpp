/*
 * Answers requests on loopback from a table of raw HTTP responses by path. The Publish methods
 * fill the table with a file, its digest and the redirects that lead to them, and a test may then
 * replace single entries through Answer. Connections are served by talk while the test changes the
 * table, so a mutex guards it. Zip and FilesIn build archives and read folders for comparison.
 */
#include "host/upkeep/mirror_fixture.h"

#include <zip.h>

#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "base/text/text.h"
#include "support/temporary_folder.h"

namespace test {
namespace {

// Like the real host, which hands out files from another address.
std::string redirectTo(const std::string& path) {
  return HttpAnswer("", "302 Found", "Location: " + path + "\r\n");
}

}  // namespace

std::string Zip(const Files& entries) {
  const TemporaryFolder folder;
  zip_t* archive = zip_open((folder / "a.zip").c_str(), ZIP_CREATE, nullptr);
  for (const auto& [name, content] : entries) {
    // The source doesn't copy the content, and libzip reads it only in zip_close, so entries must
    // outlive that call.
    const auto index =
        zip_file_add(archive, name.c_str(), zip_source_buffer(archive, content.data(), content.size(), 0), 0);
    zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, 1);
    // A fixed time in the past, so that a test can tell a file that keeps the archive's time from
    // one that has the time of its install.
    zip_file_set_mtime(archive, index, 1'700'000'000, 0);
  }
  // The archive is written here, so it can't be read any earlier.
  zip_close(archive);
  return ReadFile(folder / "a.zip").value();
}

Files FilesIn(const std::string& folder) {
  Files files;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    files[entry.path().filename()] = entry.is_directory() ? "/" : ReadFile(entry.path()).value();
  return files;
}

host::Downloads::Options Mirror::Options() const {
  const std::string host = fmt::format("http://127.0.0.1:{}", server_.Port());
  return {.CoreReleases = host + "/releases", .Host = host, .StallTime = std::chrono::seconds(1)};
}

void Mirror::Answer(const std::string& path, std::string response) {
  const std::lock_guard lock(mutex_);
  responses_[path] = std::move(response);
}

void Mirror::List(const std::vector<std::string>& tags) {
  json::array releases;
  for (const std::string& tag : tags)
    releases.push_back(json::object{{"tag_name", tag}, {"prerelease", false}});
  Answer("/releases", HttpAnswer(CompactJson(releases)));
}

std::string Mirror::PublishCore(const std::string& tag, const std::string& archive) {
  // The archives for both architectures lead to this one path, so the tests run on either, and
  // replacing one response is enough.
  const std::string path = "/files/" + tag;
  for (const char* asset : {"Xray-linux-64.zip", "Xray-linux-arm64-v8a.zip"})
    for (const char* suffix : {"", ".dgst"})
      Answer(fmt::format("/XTLS/Xray-core/releases/download/{}/{}{}", tag, asset, suffix),
             redirectTo(path + suffix));
  Answer(path, HttpAnswer(archive));
  Answer(path + ".dgst",
         HttpAnswer(fmt::format("MD5= {}\nSHA2-256= {}\n", Md5Hex(archive), Sha256Hex(archive))));
  return path;
}

std::string Mirror::PublishGeofile(const std::string& repository, const std::string& asset,
                                   const std::string& content) {
  const std::string tagged = fmt::format("/{}/releases/download/202603/{}", repository, asset);
  const std::string path = "/files" + tagged;
  // Two redirects lead to the file: from "latest" to the tag, and from there to the returned path.
  // The digest is served under the tag but not under "latest".
  Answer(fmt::format("/{}/releases/latest/download/{}", repository, asset), redirectTo(tagged));
  for (const char* suffix : {"", ".sha256sum"}) Answer(tagged + suffix, redirectTo(path + suffix));
  Answer(path, HttpAnswer(content, "200 OK", fmt::format("Last-Modified: {}\r\n", Released)));
  Answer(path + ".sha256sum", HttpAnswer(Sha256Hex(content) + "  " + asset + "\n"));
  return path;
}

void Mirror::talk(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    // Redirects and answers with 404 count as well.
    ++requests_;
    std::unique_lock lock(mutex_);
    const auto found = responses_.find(Split(*request, ' ').at(1));
    std::string response = found == responses_.end() ? HttpAnswer("", "404 Not Found") : found->second;
    // The response has been copied, so a slow reader doesn't hold up Answer or other connections.
    lock.unlock();
    // The times are compared as text: 304 needs exactly the time of the release, and any other
    // time gets the whole file.
    if (response.contains(Released) && request->contains(fmt::format("If-Modified-Since: {}", Released)))
      response = HttpAnswer("", "304 Not Modified");
    peer.Write(response);
  }
}

}  // namespace test
