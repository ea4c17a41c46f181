#include "servers/mtproto/proxy/site.h"

#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "net/client_stream.h"
#include "net/dial.h"
#include "servers/mtproto/proxy/centres.h"
#include "servers/mtproto/proxy/records.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto sitePatience = 10s;
constexpr auto whileKnown = 1h;
constexpr auto whileMissing = 30s;

// What most sites send is in this range.
constexpr std::size_t leastAnswer = 2500;
constexpr std::size_t answerRange = 2200;
constexpr int variation = 4;

// For a site that can't be asked: always the same for one domain.
std::size_t usualAnswer(const std::string& domain) {
  const std::string digest = Sha256(domain);
  const auto byte = [&](int i) { return static_cast<std::uint8_t>(digest[i]); };
  return leastAnswer + static_cast<std::size_t>(byte(0) << 8 | byte(1)) % answerRange;
}

}  // namespace

Site::Site(net::Loop& loop, std::string domain, Config::Fronting fronting, AddressChoice choice)
    : loop_(loop),
      domain_(std::move(domain)),
      fronting_(std::move(fronting)),
      choice_(choice),
      mark_(RandomLowerText(16)),
      answerSize_(usualAnswer(domain_)),
      timer_(loop, [this] { lookUp(); }) {
  lookUp();
}

std::size_t Site::AnswerSize() const {
  return answerSize_ - variation + static_cast<std::size_t>(RandomBelow(variation));
}

bool Site::RecognizeItself(std::string_view firstBytes) {
  if (!firstBytes.contains(mark_)) return false;
  isCircle_ = true;
  return true;
}

void Site::Distrust() {
  if (net::Now() > lookedUp_ + whileMissing) timer_.SetAt({});
}

void Site::lookUp() {
  isCircle_ = false;
  lookedUp_ = net::Now();
  tasks_.Start("mtproto: look-up of the site", [this, life = std::weak_ptr(life_)](const Context& context) {
    Facts facts = ask(context.WithTimeout(sitePatience));
    loop_.Post([this, life, facts = std::move(facts)]() mutable {
      if (!life.expired()) take(std::move(facts));
    });
  });
}

// Runs on a thread of its own.
Site::Facts Site::ask(const Context& context) const {
  const std::string& host = fronting_.Host.empty() ? domain_ : fronting_.Host;
  Facts facts;
  const auto found = net::Resolve(context, host);
  if (!found) return facts;
  for (const net::Address& address : *found)
    facts.Addresses.push_back({net::Ip::FromBytes(address.Bytes), fronting_.Port});
  facts.Addresses = InOrder(std::move(facts.Addresses), choice_);

  auto socket = net::Dial(context, host, fronting_.Port, net::Reach::Private);
  if (!socket) return facts;
  net::ClientStream stream(*std::move(socket));
  if (fronting_.ProxyProtocol && !stream.Write(context, "PROXY UNKNOWN\r\n")) return facts;
  // Servers ignore protocols that they don't know.
  const auto session = stream.StartTls(
      context, {.Host = domain_, .Protocols = {"h2", "http/1.1", mark_}, .AnyCertificate = true});
  if (session) facts.AnswerSize = session->SealedSize;
  return facts;
}

void Site::take(Facts facts) {
  if (facts.AnswerSize > variation) answerSize_ = std::min(facts.AnswerSize, LongestRecord);
  if (!facts.Addresses.empty()) addresses_ = std::move(facts.Addresses);
  if (isCircle_) addresses_.clear();
  const State before = std::exchange(state_, addresses_.empty() ? State::Missing : State::Known);
  if (state_ == State::Missing && before != State::Missing)
    logger::Warning("the site {} {}, so connections without a secret are closed", domain_,
                    isCircle_ ? "leads back to this proxy" : "has no address");
  timer_.SetAt(net::Now() + (state_ == State::Known ? whileKnown : whileMissing));
}

}  // namespace servers::mtproto
