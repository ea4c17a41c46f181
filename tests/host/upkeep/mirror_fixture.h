// A mirror of the code host on loopback, with releases of the core and of geofiles.
#pragma once

#include <map>

#include "host/upkeep/downloads.h"
#include "support/small_server.h"

namespace test {

using Files = std::map<std::string, std::string>;  // contents by name

// Returns a ZIP archive.
std::string Zip(const Files& entries);

// Returns what lies in the folder itself; a folder in it has the content "/".
Files FilesIn(const std::string& folder);

class Mirror {
 public:
  static constexpr const char* Released = "Wed, 04 Mar 2026 05:06:07 GMT";  // the time of every geofile

  // With a stall time of one second.
  host::Downloads::Options Options() const;

  // Sets the raw HTTP response for a path. The connection stays open after it, so half a response stalls.
  // Other paths get 404.
  void Answer(const std::string& path, std::string response);

  // Lists these tags as releases of the core.
  void List(const std::vector<std::string>& tags);

  // Serves a release's archive with its digest, and returns the archive's path.
  std::string PublishCore(const std::string& tag, const std::string& archive);

  // Serves a file of the latest release of "owner/repository" with its digest, and returns the file's path.
  std::string PublishGeofile(const std::string& repository, const std::string& asset,
                             const std::string& content);

  int Requests() const { return requests_; }

 private:
  void talk(Peer& peer);

  std::mutex mutex_;
  std::map<std::string, std::string> responses_;
  std::atomic<int> requests_ = 0;
  SmallServer server_{[this](Peer& peer) { talk(peer); }};
};

}  // namespace test
