#include "servers/amneziawg/tunnel_resolver.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "base/text/text.h"
#include "net/io/last_call.h"
#include "servers/amneziawg/dns_message.h"

namespace servers::amneziawg {
namespace {

using namespace std::chrono_literals;

constexpr int attempts = 3;  // for each type
constexpr auto attemptTimeout = 1200ms;
constexpr auto timeout = 4s;
constexpr auto answerLifetime = 60s;
constexpr std::size_t mostAnswers = 1024;
constexpr std::size_t mostKeptLookups = 1024;  // at a time

std::string defaultServer(bool hasIPv4, bool hasIPv6) {
  return hasIPv6 && !hasIPv4 ? "[2606:4700:4700::1111]:53" : "1.1.1.1:53";
}

std::string joined(const std::vector<net::Ip>& addresses) {
  std::vector<std::string> texts;
  for (const net::Ip& address : addresses) texts.push_back(address.Text());
  return "[" + Join(texts, " ") + "]";
}

const char* nameOf(DnsType type) { return type == DnsType::A ? "TypeA" : "TypeAAAA"; }

}  // namespace

// Asks for one name, first for its IPv4 address if the tunnel has one.
class TunnelResolver::Lookup {
 public:
  Lookup(TunnelResolver& resolver, std::string host)
      : resolver_(resolver),
        host_(std::move(host)),
        began_(net::Now()),
        done_([this](const Result<net::Ip>& address) { resolver_.finish(host_, address); }),
        timer_(resolver.loop_, [this] { proceed(); }) {
    if (resolver.hasIPv4_ || !resolver.hasIPv6_) types_.push_back(DnsType::A);
    if (resolver.hasIPv6_ || !resolver.hasIPv4_) types_.push_back(DnsType::AAAA);
    timer_.SetAt({});
  }

  net::Moment Began() const { return began_; }

  std::vector<std::weak_ptr<Done>> Waiting;

 private:
  // Sends the next query, after the start and after each timeout.
  void proceed() {
    if (!flow_)
      if (auto opened = open(); !opened) return end(tl::unexpected(std::move(opened).error()));
    if (net::Now() >= began_ + timeout) return end(Fail("dns lookup {}: timeout", Quoted(host_)));
    if (sent_ == attempts)
      return fail(Fail("dns lookup {} (type {}): no answer after {} attempts", Quoted(host_),
                       nameOf(types_.front()), attempts));
    if (sent_ == 0) id_ = static_cast<std::uint16_t>(RandomBelow(1 << 16));
    ++sent_;
    const auto query = DnsQuery(id_, host_, types_.front());
    if (!query) return end(tl::unexpected(query.error()));
    if (auto sent = flow_->Send(*query); !sent)
      return fail(Wrap(std::move(sent).error(), "dns send {}", Quoted(host_)));
    timer_.SetAt(net::Now() + attemptTimeout);
  }

  Result<void> open() {
    const auto server = net::Endpoint::Parse(resolver_.server_);
    if (!server) return Fail("bad tunnel DNS server {}: {}", Quoted(resolver_.server_), server.error().Text);
    auto flow =
        resolver_.stack_.ConnectUdp(*server, timeout,
                                    {.Received = [this](std::string_view message) { receive(message); },
                                     .Ended = [this](const Error& error) { end(tl::unexpected(error)); }});
    if (!flow) return Wrap(std::move(flow).error(), "dns dial {}", server->Text());
    flow_ = *std::move(flow);
    return {};
  }

  void receive(std::string_view message) {
    const auto reply = ReadDnsReply(message, types_.front());
    if (!reply || reply->Id != id_) return;
    if (reply->Address) return end(*reply->Address);
    fail(Fail("dns {} (type {}): rcode={} answers={}", Quoted(host_), nameOf(types_.front()), reply->Code,
              reply->Answers));
  }

  // Goes on with the next type. The error of the first is the one that counts.
  void fail(const Result<net::Ip>& failure) {
    if (!failure_) failure_ = failure.error();
    if (types_.size() == 1) return end(tl::unexpected(*failure_));
    types_.erase(types_.begin());
    sent_ = 0;
    proceed();
  }

  void end(const Result<net::Ip>& result) {
    timer_.Cancel();
    done_(result);
  }

  TunnelResolver& resolver_;
  const std::string host_;
  const net::Moment began_;
  std::vector<DnsType> types_;  // that are left to ask for
  std::uint16_t id_ = 0;
  int sent_ = 0;  // queries for the current type
  std::optional<Error> failure_;
  net::LastCall<Result<net::Ip>> done_;
  std::unique_ptr<net::netstack::UdpFlow> flow_;
  net::Timer timer_;
};

TunnelResolver::TunnelResolver(net::Loop& loop, Tunnel::Stack& stack, const std::vector<net::Ip>& addresses,
                               std::string server)
    : loop_(loop),
      stack_(stack),
      hasIPv4_(std::ranges::any_of(addresses, &net::Ip::IsV4)),
      hasIPv6_(!std::ranges::all_of(addresses, &net::Ip::IsV4)),
      addresses_(joined(addresses)),
      server_(server.empty() ? defaultServer(hasIPv4_, hasIPv6_) : std::move(server)) {}

TunnelResolver::~TunnelResolver() {
  for (const auto& [host, lookup] : lookups_)
    for (const auto& waiting : lookup->Waiting)
      answerLater(waiting, Fail("dns lookup {}: the tunnel was changed", Quoted(host)));
}

std::shared_ptr<TunnelResolver::Done> TunnelResolver::Resolve(const std::string& host, Done done) {
  auto waiting = std::make_shared<Done>(std::move(done));
  const auto known = answers_.find(host);
  if (known != answers_.end() && net::Now() < known->second.Expires) {
    answerLater(waiting, known->second.Address);
    return waiting;
  }
  if (lookups_.size() >= mostKeptLookups && !lookups_.contains(host)) {
    answerLater(waiting, Fail("dns lookup {}: too many others are in progress", Quoted(host)));
    return waiting;
  }
  auto& lookup = lookups_[host];
  if (!lookup) lookup = std::make_unique<Lookup>(*this, host);
  lookup->Waiting.push_back(waiting);
  return waiting;
}

void TunnelResolver::answerLater(std::weak_ptr<Done> asked, const Result<net::Ip>& address) {
  loop_.Post([address, asked = std::move(asked)] {
    if (const auto still = asked.lock()) (*still)(address);
  });
}

void TunnelResolver::finish(const std::string& host, const Result<net::Ip>& address) {
  const auto lookup = std::move(lookups_.extract(host).mapped());
  if (address) {
    if (answers_.size() >= mostAnswers) answers_.clear();
    answers_[host] = {*address, lookup->Began() + answerLifetime};
    logger::Debug("amneziawgnet: resolved {} -> {} via tunnel", Quoted(host), address->Text());
  }
  for (const auto& waiting : lookup->Waiting)
    if (const auto done = waiting.lock()) (*done)(address);
}

}  // namespace servers::amneziawg
