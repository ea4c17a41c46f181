#include "net/wireguard/cookies.h"

namespace net::wireguard {
namespace {

using namespace std::chrono_literals;

constexpr auto secretLifetime = 120s;
constexpr auto cookieLifetime = secretLifetime - 5s;  // allows for the time on the way

Key mac1KeyOf(const Key& receiver) { return Hash({AsBytes("mac1----"), receiver}); }
Key sealingKeyOf(const Key& issuer) { return Hash({AsBytes("cookie--"), issuer}); }

Bytes beforeMac1(Bytes message) { return message.first(message.size() - 2 * sizeof(Tag)); }
Bytes beforeMac2(Bytes message) { return message.first(message.size() - sizeof(Tag)); }
Bytes mac1Of(Bytes message) { return beforeMac2(message).last(sizeof(Tag)); }
Bytes mac2Of(Bytes message) { return message.last(sizeof(Tag)); }

}  // namespace

CookieIssuer::CookieIssuer(const Key& own, Random& random)
    : random_(random), mac1_(mac1KeyOf(own)), sealingKey_(sealingKeyOf(own)) {}

bool CookieIssuer::HasValidMac1(Bytes message) {
  return EqualInConstantTime(AsText(mac1_.Of(beforeMac1(message))), AsText(mac1Of(message)));
}

bool CookieIssuer::HasValidMac2(Bytes message, const Endpoint& source, Moment now) {
  const Tag expected = Mac(cookieFor(source, now)).Of(beforeMac2(message));
  return EqualInConstantTime(AsText(expected), AsText(mac2Of(message)));
}

void CookieIssuer::Issue(Bytes message, const Endpoint& source, Moment now, CookieReply& reply) {
  random_.Fill(Use::Nonce, reply.Nonce);
  SealWithLongNonce(sealingKey_, reply.Nonce, cookieFor(source, now), mac1Of(message), reply.Cookie);
}

Tag CookieIssuer::cookieFor(const Endpoint& source, Moment now) {
  if (now >= secretExpires_) {
    Secret secret;
    random_.Fill(Use::Secret, secret);
    cookies_.emplace(secret);
    secretExpires_ = now + secretLifetime;
  }
  return cookies_->Of(AsBytes(source.Text()));
}

void CookieJar::Stamp(Buffer message, const Key& peer, Moment now) {
  unansweredMac1_ = Mac(mac1KeyOf(peer)).Of(beforeMac1(message));
  Copy(*unansweredMac1_, message.last(2 * sizeof(Tag)));
  const Tag mac2 = now < cookieExpires_ ? Mac(cookie_).Of(beforeMac2(message)) : Tag();
  Copy(mac2, message.last(sizeof(Tag)));
}

bool CookieJar::Accept(const CookieReply& reply, const Key& peer, Moment now) {
  Tag cookie;
  if (!unansweredMac1_) return false;
  if (!OpenWithLongNonce(sealingKeyOf(peer), reply.Nonce, reply.Cookie, *unansweredMac1_, cookie))
    return false;
  unansweredMac1_.reset();
  cookie_ = cookie;
  cookieExpires_ = now + cookieLifetime;
  return true;
}

}  // namespace net::wireguard
