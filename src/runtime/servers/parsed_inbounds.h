// How inbounds were read last, so that those that haven't changed aren't parsed again every 5 s, and the
// operator isn't warned of them again. Not thread-safe.
#pragma once

#include <functional>
#include <map>

#include "base/encoding/hash.h"
#include "model/inbounds/inbound.h"

namespace runtime {

template <class Instance>
class ParsedInbounds {
 public:
  // Returns nullopt if there is nothing to serve.
  using Read = std::function<std::optional<Instance>(const Inbound& inbound)>;

  // Returns what `read` makes of the inbounds. Calls it only for those that have changed.
  std::vector<Instance> ReadAll(const std::vector<Inbound>& inbounds, const Read& read) {
    std::vector<Instance> instances;
    for (const Inbound& inbound : inbounds) {
      Known& known = known_[inbound.Id];
      std::string source = fmt::format("{}|{}|{}|{}", inbound.Tag, inbound.Listen, inbound.Port,
                                       Sha256Hex(inbound.Settings.Text));
      if (known.Source != source) known = {std::move(source), read(inbound)};
      if (known.Parsed) instances.push_back(*known.Parsed);
    }
    return instances;
  }

  void ForgetAllBut(const std::vector<Inbound>& inbounds) {
    std::erase_if(known_, [&](const auto& known) {
      return std::ranges::find(inbounds, known.first, &Inbound::Id) == inbounds.end();
    });
  }

 private:
  struct Known {
    std::string Source;  // identifies all that it was read from
    std::optional<Instance> Parsed;
  };
  std::map<std::int64_t, Known> known_;  // by inbound id
};

}  // namespace runtime
