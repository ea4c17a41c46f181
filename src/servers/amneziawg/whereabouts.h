// Where the clients of stopped servers were last. The next server of an inbound greets them there: an app
// notices only after 15 seconds that its server has forgotten it.
//
// It is kept in a file too, for the next panel. A panel that is killed leaves none.
#pragma once

#include <map>
#include <vector>

#include "base/fields.h"
#include "base/time.h"

namespace servers::amneziawg {

struct Whereabout {
  std::string PublicKey;  // in hex
  std::string Endpoint;  // of the client
  std::string Own;  // the endpoint of this machine that the client has used
  UnixMs LastHandshake = 0;

  static std::span<const Field> Fields();
};

class Whereabouts {
 public:
  explicit Whereabouts(std::string file);

  void Note(std::int64_t inboundId, std::vector<Whereabout> clients);

  // Returns and forgets what was noted, unless it is too old to be of use.
  std::vector<Whereabout> Take(std::int64_t inboundId, UnixMs now);

 private:
  void store() const;

  const std::string file_;
  std::map<std::int64_t, std::vector<Whereabout>> clients_;  // by inbound id
};

}  // namespace servers::amneziawg
