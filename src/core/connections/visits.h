// Who has connected to the core from where. Thread-safe.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "base/time.h"
#include "core/connections/access_line.h"

namespace core {

class Visits {
 public:
  void Add(const AccessLine& line, UnixMs now);

  struct Source {
    net::Endpoint From;
    bool IsDatagram = false;

    auto operator<=>(const Source&) const = default;
  };

  // Returns from where the client has connected to the inbound and when last, except what was forgotten.
  std::map<Source, UnixMs> Of(const std::string& email, const std::string& inboundTag) const;

  // Whether so many have come since the last call of Forget that it is time for the next.
  bool IsCrowded() const;

  // Forgets those who had connected before `then`, and aren't in `open`. Of sources for which no connection
  // can be seen, because `isHidden` returns true for their inbound, each client keeps the newest from a day.
  void Forget(const std::set<net::Endpoint>& open, UnixMs then,
              const std::function<bool(const std::string& inboundTag)>& isHidden);

  std::size_t Size() const;

 private:
  struct Key {
    std::string Email;
    std::string InboundTag;
    Visits::Source Source;

    auto operator<=>(const Key&) const = default;
  };

  mutable std::mutex mutex_;
  std::map<Key, UnixMs> latest_;
  std::size_t crowd_ = 0;  // the size at which IsCrowded
};

}  // namespace core
