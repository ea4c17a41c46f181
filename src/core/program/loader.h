// The loader runs the core's executable to validate pieces of configuration and to convert them from JSON to
// the protobuf messages that the core's API takes.
//
// A call may start a process and take seconds: never make one inside a write, or under a lock that requests
// wait for. Thread-safe.
#pragma once

#include <memory>
#include <optional>

#include "base/json/json.h"
#include "base/process/environment.h"

namespace core {

// A serialized protobuf message for the core's API.
struct Built {
  std::string Type;  // the message's full name
  std::string Bytes;
};

struct Pieces {
  std::vector<RawJson> Inbounds;
  std::vector<RawJson> Outbounds;
  std::optional<RawJson> Routing;  // its "script" is ignored, as that can't be changed live
};

struct BuiltPieces {
  std::vector<Built> Inbounds;
  std::vector<Built> Outbounds;
  std::optional<Built> Routing;
};

class Loader {
 public:
  // Returns a loader that runs the core in the bin folder. `environment` must outlive it.
  static std::unique_ptr<Loader> Create(const Environment& environment);

  virtual ~Loader() = default;

  // Converts all pieces in one run, keeping their order. If the core refuses any, fails with the core's
  // message. Also fails if one is too large for a call of the core's API, as an inbound with 45,000 clients
  // is: only a restart can bring it into the core.
  virtual Result<BuiltPieces> Build(const Pieces& pieces) = 0;

  // Returns one result for each outbound. Results are cached until the executable or the geodata files
  // change. If the core can't be run, every outbound passes and a warning is logged.
  virtual std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) = 0;

  // Fails if the core would refuse to start with this configuration. Binds no ports. If the test itself can't
  // be run, the configuration passes.
  virtual Result<void> TestConfig(const std::string& config) = 0;
};

// Resolves the scripts of noise masks: returns the inbound or outbound with each relative script path made
// absolute, if the script exists in `binFolder` but not in the working directory.
RawJson LocalizeNoiseScripts(const RawJson& handler, const std::string& binFolder);

}  // namespace core
