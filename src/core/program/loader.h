// What the core makes of a piece of its configuration: the core's own executable checks and translates it.
//
// Pieces go through one run together. Verdicts are remembered by content and executable. A run starts a
// process: never call it inside a write or under a lock that requests wait for. Any thread may use it.
#pragma once

#include <memory>
#include <optional>

#include "base/environment.h"
#include "base/json.h"

namespace core {

// A message that the running core takes. Only a loader makes one.
struct Built {
  std::string Type;  // the message's full name
  std::string Bytes;
};

struct Pieces {
  std::vector<RawJson> Inbounds;
  std::vector<RawJson> Outbounds;
  std::optional<RawJson> Routing;  // its script stays out: a live change never carries one
};

struct BuiltPieces {
  std::vector<Built> Inbounds;
  std::vector<Built> Outbounds;
  std::optional<Built> Routing;
};

class Loader {
 public:
  // Asks the core in the bin folder.
  static std::unique_ptr<Loader> Create(const Environment& environment);
  virtual ~Loader() = default;

  // The first refusal fails it all, in the core's words.
  virtual Result<BuiltPieces> Build(const Pieces& pieces) = 0;

  // One verdict for each outbound. Without an executable everything passes, with a warning in the log.
  virtual std::vector<Result<void>> ValidateOutbounds(const std::vector<RawJson>& outbounds) = 0;

  // A whole configuration, as the core would start with it. Only the core's own refusal fails it.
  virtual Result<void> TestConfig(const std::string& config) = 0;
};

}  // namespace core
