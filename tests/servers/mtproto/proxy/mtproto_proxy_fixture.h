// What apps and other programs have sent to a proxy, and what they got, as it was recorded.
#pragma once

#include "base/json/json.h"
#include "base/time/time.h"

namespace servers::mtproto {

struct Conversation {
  std::string Name;
  std::string Secret;  // in hex
  UnixMs Started = 0;
  std::int64_t DataCentre = 0;

  // The random values of the proxy.
  std::string KeyShare;
  std::string Noise;
  std::string Header;

  struct Event {
    std::string Who;  // "client", "proxy" (which answers it), "to_dc" or "from_dc"
    std::string Bytes;
  };
  std::vector<Event> Events;

  // The plain packets.
  std::string InnerUp;
  std::string InnerDown;

  std::string Key() const;  // 16 bytes

  // Returns all that this one has sent, beginning with its event of that number.
  std::string From(std::string_view who, std::size_t first = 0) const;
};

// Returns those with fake TLS.
std::vector<Conversation> RecordedConversations();

// Returns what others have sent, who have no secret.
std::vector<std::string> RecordedStrangers();

}  // namespace servers::mtproto
