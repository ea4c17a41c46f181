// Limits how many connections of one address may be in their handshake.
#pragma once

#include <memory>
#include <unordered_map>

#include "net/io/endpoint.h"

namespace servers::mtproto {

class PendingHandshakes {
 public:
  // 0 is no limit.
  explicit PendingHandshakes(std::int64_t mostPerIP) : most_(mostPerIP) {}

  // Destroy it when the handshake is over. It must not outlive the limits.
  class Place {
   public:
    Place(PendingHandshakes& all, const net::Ip& address) : all_(all), address_(address) {}
    Place(const Place&) = delete;
    ~Place() {
      const auto count = all_.counts_.find(address_);
      if (--count->second == 0) all_.counts_.erase(count);
    }

   private:
    PendingHandshakes& all_;
    const net::Ip address_;
  };

  // Returns null if this address has too many.
  std::unique_ptr<Place> Enter(const net::Ip& address) {
    const net::Ip network = address.Network();
    std::int64_t& count = counts_[network];
    if (most_ > 0 && count >= most_) return nullptr;
    ++count;
    return std::make_unique<Place>(*this, network);
  }

 private:
  const std::int64_t most_;
  std::unordered_map<net::Ip, std::int64_t> counts_;
};

}  // namespace servers::mtproto
