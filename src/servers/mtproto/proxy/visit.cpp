// A visitor's bytes gather in received_, and after a moment the site hears them too, in case they are a
// stranger's. They decide what becomes of the visit:
// - A hello with a secret ends it, and hands its connection on with the client.
// - Everything else, and a hello that doesn't end in time, makes it a stranger's for good. copy_ joins it
//   with the site, which then hears what it hasn't heard yet.
//
// The timer stands for what the visit waits for now, and next_ is what follows if that doesn't come.
#include "servers/mtproto/proxy/visit.h"

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "servers/mtproto/proxy/proxy_protocol.h"
#include "servers/mtproto/proxy/reread_stream.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto beforeAnnouncing = 250ms;
constexpr auto helloPatience = 10s;
constexpr auto siteLookUp = 100ms;

void takeAll(net::Stream& from, std::string& bytes) {
  for (std::string_view part; !(part = from.Peek()).empty(); from.Consume(part.size())) bytes += part;
}

}  // namespace

Visit::Visit(const Sources& sources, std::unique_ptr<net::TcpSocket> connection, const net::Path& path,
             Hooks hooks)
    : sources_(sources),
      hooks_(std::move(hooks)),
      path_(path),
      connection_(std::move(connection)),
      needsProxyHeader_(sources.Settings.ProxyProtocolListener),
      timer_(sources.Loop, [this] { (this->*next_)(); }) {
  connection_->OnChange([this] { receive(); });
  wait(beforeAnnouncing, &Visit::announce);
  if (!needsProxyHeader_) enter();
}

// Turns the visitor away if too many come from his address.
void Visit::enter() {
  place_ = sources_.Pending.Enter(path_.Remote.Ip);
  if (!place_) hooks_.Ended();
}

void Visit::receive() {
  takeAll(*connection_, received_);
  if (connection_->Failure()) return hooks_.Ended();
  if (needsProxyHeader_) readProxyHeader();
  if (place_) readHello();
}

void Visit::readProxyHeader() {
  const auto header = ReadProxyHeader(received_);
  if (header && !*header && !connection_->AtEnd()) return;
  if (!header || !*header) return hooks_.Ended();
  needsProxyHeader_ = false;
  received_.erase(0, (*header)->Size);
  if ((*header)->Visit) path_ = *(*header)->Visit;
  enter();
}

void Visit::readHello() {
  const auto hello = hello_.Read(received_);
  if (hello && !*hello && !connection_->AtEnd()) return tellSite();
  if (!hello || !*hello) return leadAway();
  timer_.Cancel();
  connection_->OnChange([this] { endIfLeft(); });
  identify(**hello);
}

void Visit::identify(const Hello& hello) {
  if (sources_.SiteOf(hello.Domain) != sources_.SiteOf(domain_)) hangUp();
  domain_ = hello.Domain;
  if (!sources_.Clients.HasDomain(domain_)) return leadAway();
  const net::Ip& address = path_.Remote.Ip;
  const ClientPtr known = Recognize(hello, sources_.Clients.LatelyFrom(address, domain_));
  if (known) return admit(hello, known);
  question_ = sources_.Finder.Ask(hello, address, [this, hello](const ClientPtr& client) {
    if (client) admit(hello, client);
    else leadAway();
  });
  if (!question_) leadAway();
}

// A client waits for the answer before it says more.
void Visit::admit(const Hello& hello, const ClientPtr& client) {
  if (!client->MayConnect(sources_.Now()) || !connection_->Peek().empty() ||
      !sources_.Replays.Use(hello.Mark()))
    return leadAway();
  sources_.Clients.Welcome(client, path_.Remote.Ip);
  std::string answer = AnswerTo(hello, client->Key,
                                {.KeyShare = Base64Decode(GenerateWireguardKeypair().PublicKey).value(),
                                 .Noise = RandomBytes(sources_.SiteOf(domain_)->AnswerSize())});
  hooks_.Admitted(net::TcpSocket::Release(std::move(connection_)), client, std::move(answer));
  hooks_.Ended();
}

// Many sites close silent connections after a fixed time. So the site sees whoever hesitates from the
// beginning, even if it turns out to be a client on a bad line.
void Visit::announce() {
  const Site* const site = sources_.SiteOf(domain_);
  if (site && site->CurrentState() == Site::State::LookingUp) return wait(siteLookUp, &Visit::announce);
  wait(helloPatience, &Visit::leadAway);
  if (!needsProxyHeader_ && site && site->CurrentState() == Site::State::Known) callSite(*site);
}

void Visit::callSite(const Site& site) {
  const bool isTold = sources_.Settings.DomainFronting.ProxyProtocol;
  dial_ = std::make_unique<Dial>(sources_.Loop, site.Addresses(), std::nullopt,
                                 isTold ? ProxyHeaderFor(path_) : "",
                                 [this](Dial::Outcome connection) { takeSite(std::move(connection)); });
}

void Visit::takeSite(Dial::Outcome connection) {
  dial_.reset();
  if (!connection) {
    if (Site* const unreachable = sources_.SiteOf(domain_)) unreachable->Distrust();
    if (isStranger_) hooks_.Ended();
    return;
  }
  site_ = *std::move(connection);
  if (isStranger_) return converse();
  if (question_) return;  // the hello is complete, and the site hears of it only if it is a stranger's
  site_->OnChange([this] { hearSite(); });
  tellSite();
  hearSite();
}

// If the site says something or leaves before the hello is complete, that is its answer to this visitor.
void Visit::hearSite() {
  if (!site_->Peek().empty() || site_->AtEnd() || site_->Failure()) leadAway();
}

void Visit::tellSite() {
  if (site_) told_ += site_->Write(std::string_view(received_).substr(told_));
}

void Visit::hangUp() {
  dial_.reset();
  site_.reset();
  told_ = 0;
}

void Visit::leadAway() {
  place_.reset();
  question_.reset();
  timer_.Cancel();
  connection_->OnChange([this] {
    if (connection_->Failure()) hooks_.Ended();
  });
  Site* const site = sources_.SiteOf(domain_);
  if (needsProxyHeader_ || !site || site->RecognizeItself(received_)) return hooks_.Ended();
  if (site->CurrentState() == Site::State::LookingUp) return wait(siteLookUp, &Visit::leadAway);
  if (site->CurrentState() == Site::State::Missing) return hooks_.Ended();

  isStranger_ = true;
  hooks_.LedAway();
  if (site_) converse();
  else if (!dial_) callSite(*site);
}

void Visit::converse() {
  copy_ = std::make_unique<TwoWayCopy>(
      sources_.Loop, std::make_unique<RereadStream>(received_.substr(told_), std::move(connection_)),
      std::move(site_),
      TwoWayCopy::Hooks{.Uploaded = [](std::size_t) {},
                        .Downloaded = [](std::size_t) {},
                        .Ended = [this] { hooks_.Ended(); }},
      TwoWayCopy::AtOnce);
}

void Visit::endIfLeft() {
  if (connection_->Failure() || connection_->AtEnd()) hooks_.Ended();
}

void Visit::wait(std::chrono::milliseconds time, void (Visit::*next)()) {
  next_ = next;
  timer_.SetAt(net::Now() + time);
}

}  // namespace servers::mtproto
