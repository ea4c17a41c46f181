// Where the clients of each server were last. The next server of the inbound greets them there: an app
// notices only after 15 seconds that its server has forgotten it.
//
//   whereabouts.Note(inboundId, server.Connected(now));
//   whereabouts.Store(now);  // for the next panel
#pragma once

#include <map>
#include <vector>

#include "base/json/fields.h"
#include "base/time/time.h"

namespace servers::amneziawg {

struct Whereabout {
  std::string PublicKey;  // in hex
  std::string Endpoint;  // of the client
  std::string Own;  // the endpoint of this machine that the client has used
  UnixMs LastHandshake = 0;

  bool operator==(const Whereabout&) const = default;
  static std::span<const Field> Fields();
};

class Whereabouts {
 public:
  explicit Whereabouts(std::string file);

  // Replaces what is known of this inbound.
  void Note(std::int64_t inboundId, std::vector<Whereabout> clients);

  // Returns what was noted last, without clients whose sessions are over.
  std::vector<Whereabout> Of(std::int64_t inboundId, UnixMs now) const;

  // Forgets clients whose sessions are over, and writes the file if anything has changed. A failure is only
  // logged.
  void Store(UnixMs now);

 private:
  const std::string file_;
  std::map<std::int64_t, std::vector<Whereabout>> clients_;  // by inbound id
  bool isStored_ = true;
};

}  // namespace servers::amneziawg
