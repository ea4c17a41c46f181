// The two macs at the end of an initiation or a response, which are cheap to check. mac1 proves that the
// sender knows the receiver's public key. mac2 proves that the sender can receive at its address: it is made
// with a cookie that a receiver under load has sent there.
//
// `message` is always such a message, whole and without obfuscation.
#pragma once

#include "net/io/endpoint.h"
#include "net/wireguard/messages.h"
#include "net/wireguard/random.h"
#include "net/wireguard/timers.h"

namespace net::wireguard {

// The receiving side; an engine has one.
class CookieIssuer {
 public:
  CookieIssuer(const Key& own, Random& random);

  bool HasValidMac1(Bytes message);
  bool HasValidMac2(Bytes message, const Endpoint& source, Moment now);

  // Fills the nonce and the cookie of the reply to `message`.
  void Issue(Bytes message, const Endpoint& source, Moment now, CookieReply& reply);

 private:
  Tag cookieFor(const Endpoint& source, Moment now);

  Random& random_;
  Mac mac1_;
  const Key sealingKey_;
  std::optional<Mac> cookies_;  // keyed with a secret that changes every two minutes
  Moment secretExpires_ = longAgo;
};

// The sending side; each peer has one. `peer` is that peer's public key.
class CookieJar {
 public:
  // Writes mac1, and mac2 if there is a fresh cookie.
  void Stamp(Buffer message, const Key& peer, Moment now);

  // Keeps the cookie. Returns false unless the reply is the first that answers the latest stamped message.
  bool Accept(const CookieReply& reply, const Key& peer, Moment now);

 private:
  std::optional<Tag> unansweredMac1_;
  Tag cookie_ = {};
  Moment cookieExpires_ = longAgo;
};

}  // namespace net::wireguard
