// Bounds the time that a loop spends on the handshakes of others. Under load a server first has each sender
// prove its address, and then asks Admit. Its memory is fixed, however many sources there are.
#pragma once

#include "net/io/endpoint.h"
#include "net/io/token_bucket.h"

namespace net {

struct HandshakeRates {
  Rate Calm;  // above it the server is under load
  Rate Source;  // what one network (see Ip::Network) may send under load
  Rate Total;  // what all together may send under load
};

class HandshakeLimiter {
 public:
  explicit HandshakeLimiter(const HandshakeRates& rates) : rates_(rates) {}

  // Counts a handshake message, and returns whether the server is under load. The load lasts until the calm
  // rate has been kept for a second.
  bool CountAndCheckLoad(Moment now);

  // Whether a message from this address may be processed under load.
  bool Admit(const Ip& address, Moment now);

 private:
  const HandshakeRates rates_;
  TokenBucket calm_;
  TokenBucket total_;
  std::array<TokenBucket, 4096> sources_;  // networks with the same keyed hash share a bucket
  Moment loadEnds_ = Moment::min();
};

}  // namespace net
