// Who has connected to the core from where. Thread-safe.
//
// A source may be several people's one after the other, as routers and proxies use their ports again, and
// even in turn, where a proxy puts them into one connection. Its latest visitor is taken for whoever has it.
#pragma once

#include <map>
#include <set>
#include <vector>

#include "base/mutex.h"
#include "base/time/time.h"
#include "core/connections/openings.h"
#include "net/io/endpoint.h"

namespace core {

// A connection that the core has accepted from a client:
//
//   2026/01/02 15:04:05.279923 from 198.51.100.7:41900 accepted tcp:203.0.113.9:443 [in-443 >> direct] email:
//   ann
struct AccessLine {
  std::string_view Name;  // after "email:"; empty if the client has none
  std::string_view InboundTag;

  // Has port 0 if a proxy has told the address, and is empty if the client came by a Unix socket.
  net::Endpoint From;

  bool IsDatagram = false;  // the line says that the client's own packets come over UDP
  std::string_view OutboundTag;
  std::string_view Site;  // whatever text the client has asked for
};

// Returns nullopt for any other line. The result points into the line.
std::optional<AccessLine> ReadAccessLine(std::string_view line);

class Visits {
 public:
  void Add(const AccessLine& line, UnixMs now);

  struct Source {
    net::Endpoint From;
    bool IsDatagram = false;

    auto operator<=>(const Source&) const = default;
  };

  enum class Which { Latest, All };

  // Returns the sources whose latest visitor the client is, or all from which he has connected to the
  // inbound, and when he did so last. Leaves out what was forgotten.
  std::map<Source, UnixMs> Of(const std::string& name, const std::string& inboundTag,
                              Which which = Which::Latest) const;

  // Returns the sources whose latest visitor the client is, on whatever inbound.
  std::set<net::Endpoint> SourcesOf(const std::string& name) const;

  // Returns all sources over TCP, whoever has come from there.
  std::set<net::Endpoint> Sources() const;

  // Returns how many flows each client has opened on connections that weren't forgotten. Some may have ended.
  FlowCounts Flows() const;

  // Begins to count the client's flows at 0.
  void CountAnew(const std::string& name);

  // Whether so many have come since the last call of Forget that it is time for the next.
  bool IsCrowded() const;

  // Forgets those who had connected before `then`, and aren't in `open`. Of sources for which no connection
  // can be seen, because `isHidden` returns true for their inbound, each client keeps the newest from a day.
  void Forget(const std::set<net::Endpoint>& open, UnixMs then,
              const std::function<bool(const std::string& inboundTag)>& isHidden);

  std::size_t Size() const;

 private:
  struct Key {
    std::string Name;
    std::string InboundTag;
    Visits::Source Source;

    auto operator<=>(const Key&) const = default;
  };

  struct Visit {
    UnixMs Latest = 0;
    std::size_t Flows = 0;
  };

  using Place = std::pair<std::string, Source>;  // with the inbound's tag

  mutable Mutex mutex_;
  std::map<Key, Visit> visits_ GUARDED_BY(mutex_);
  std::map<Place, std::string> visitors_ GUARDED_BY(mutex_);  // the latest of each source
  std::size_t crowd_ GUARDED_BY(mutex_) = 0;  // the size at which IsCrowded
};

}  // namespace core
