// A visit begins as Unknown. Its bytes gather in received_, and after a moment the site hears them too, in
// case they are a stranger's. They decide what it becomes, for good:
// - A hello with a secret makes it a Client. The site is left, stream_ takes over the connection, the
//   client's header names the data centre, and copy_ joins the two. From the header on, isServed_ is true,
//   and the visit counts among those that are served and in its client's connections until it is destroyed.
// - Everything else, and a hello that doesn't end in time, makes it a Stranger. copy_ joins it with the
//   site, which then hears what it hasn't heard yet.
//
// One of connection_, stream_ and copy_ always has the visitor's connection. The timer stands for what the
// visit waits for now, and next_ is what follows if that doesn't come.
#include "servers/mtproto/proxy/visit.h"

#include "base/encoding/encoding.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "servers/mtproto/proxy/centres.h"
#include "servers/mtproto/proxy/proxy_protocol.h"
#include "servers/mtproto/proxy/reread_stream.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto beforeAnnouncing = 250ms;
constexpr auto helloPatience = 10s;
constexpr auto headerPatience = 30s;  // apps keep connections ready that they don't use yet
constexpr auto mostQuiet = 5min;  // apps that are awake send something each minute
constexpr auto siteLookUp = 100ms;

void takeAll(net::Stream& from, std::string& bytes) {
  for (std::string_view part; !(part = from.Peek()).empty(); from.Consume(part.size())) bytes += part;
}

}  // namespace

Visit::Visit(const Sources& sources, std::unique_ptr<net::Stream> connection, const net::Path& path,
             Hooks hooks)
    : sources_(sources),
      hooks_(std::move(hooks)),
      path_(path),
      connection_(std::move(connection)),
      needsProxyHeader_(sources.Settings.ProxyProtocolListener),
      timer_(sources.Loop, [this] { (this->*next_)(); }) {
  connection_->OnChange([this] { receive(); });
  wait(beforeAnnouncing, &Visit::announce);
  if (needsProxyHeader_) return;
  place_ = sources_.Pending.Enter(path_.Remote.Ip);
  if (place_) return;
  connection_->OnChange({});
  wait(0s, &Visit::end);
}

Visit::~Visit() {
  if (!isServed_) return;
  --client_->Connections;
  --sources_.Served;
}

void Visit::receive() {
  takeAll(*connection_, received_);
  if (connection_->Failure()) return end();
  if (needsProxyHeader_ && !readProxyHeader()) return;
  readHello();
}

// Returns whether the visitor's own bytes follow.
bool Visit::readProxyHeader() {
  const auto header = ReadProxyHeader(received_);
  if (header && !*header && !connection_->AtEnd()) return false;
  if (!header || !*header) {
    end();
    return false;
  }
  needsProxyHeader_ = false;
  received_.erase(0, (*header)->Size);
  if ((*header)->Visit) path_ = *(*header)->Visit;
  place_ = sources_.Pending.Enter(path_.Remote.Ip);
  if (!place_) end();
  return place_ != nullptr;
}

void Visit::readHello() {
  const auto received = ReadHello(received_);
  if (received && !*received && !connection_->AtEnd()) return tellSite();
  if (!received || !*received || (*received)->Size < received_.size()) return leadAway();
  timer_.Cancel();
  connection_->OnChange([this] { endIfLeft(*connection_); });
  identify((*received)->Hello);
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

void Visit::admit(const Hello& hello, const ClientPtr& client) {
  if (!client->MayConnect(sources_.Now()) || !sources_.Replays.Use(hello.Mark())) return leadAway();
  hangUp();
  client_ = client;
  become(Kind::Client);
  sources_.Clients.Welcome(client_, path_.Remote.Ip);
  place_.reset();
  question_.reset();
  const Site* const site = sources_.SiteOf(domain_);
  const std::string answer = AnswerTo(hello, client_->Key,
                                      {.KeyShare = Base64Decode(GenerateWireguardKeypair().PublicKey).value(),
                                       .Noise = RandomBytes(site->AnswerSize())});
  stream_ = std::make_unique<ClientStream>(std::move(connection_), answer);
  stream_->OnChange([this] { readHeader(); });
  wait(headerPatience, &Visit::end);
}

void Visit::readHeader() {
  const std::string_view bytes = stream_->Peek();
  const std::size_t taken = std::min(bytes.size(), HeaderSize - header_.size());
  header_ += bytes.substr(0, taken);
  stream_->Consume(taken);
  if (header_.size() < HeaderSize) return endIfLeft(*stream_);
  if (auto header = ReadHeader(header_, client_->Key)) return serve(*std::move(header));
  stream_->OnChange([this] { ignore(); });
  wait(mostQuiet, &Visit::end);
}

void Visit::serve(ClientHeader header) {
  const std::int64_t most = sources_.Settings.MaxConnections;
  const std::vector<net::Endpoint> addresses =
      InOrder(AddressesOf(header.Centre), sources_.Settings.Addresses);
  if (addresses.empty() || (most > 0 && sources_.Served >= most)) return end();
  isServed_ = true;
  ++client_->Connections;
  ++sources_.Served;
  timer_.Cancel();
  stream_->OnChange([this] { endIfLeft(*stream_); });

  SealedHeader sealed = Seal(HeaderForCentre(header));
  stream_->Reencrypt(std::move(header.FromClient), std::move(sealed.ToCentre));
  dial_ = std::make_unique<Dial>(
      sources_.Loop, addresses, sources_.Upstream, sealed.Bytes,
      [this, centre = header.Centre](Dial::Outcome connection) {
        if (!connection) {
          logger::Info("data centre {}: {}", centre, connection.error().Text);
          return end();
        }
        copy_ = std::make_unique<TwoWayCopy>(
            sources_.Loop, std::move(stream_), *std::move(connection),
            TwoWayCopy::Hooks{.Uploaded = [this](std::size_t bytes) { count(client_->BytesIn, bytes); },
                              .Downloaded = [this](std::size_t bytes) { count(client_->BytesOut, bytes); },
                              .Ended = [this] { end(); }},
            TwoWayCopy::AtOnce, mostQuiet);
      });
}

// For a client that has the secret, but sends what no data centre understands.
void Visit::ignore() {
  while (!stream_->Peek().empty()) stream_->Consume(stream_->Peek().size());
  endIfLeft(*stream_);
}

void Visit::count(std::int64_t& direction, std::size_t bytes) const {
  const auto more = static_cast<std::int64_t>(bytes);
  direction += more;
  client_->Used += more;
  if (client_->Terms.Quota > 0 && client_->Used >= client_->Terms.Quota) hooks_.UsedUp();
}

void Visit::become(Kind kind) {
  kind_ = kind;
  hooks_.Sorted();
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
  dial_ =
      std::make_unique<Dial>(sources_.Loop, site.Addresses(), nullptr, isTold ? ProxyHeaderFor(path_) : "",
                             [this](Dial::Outcome connection) { takeSite(std::move(connection)); });
}

void Visit::takeSite(Dial::Outcome connection) {
  dial_.reset();
  if (!connection) {
    if (Site* const unreachable = sources_.SiteOf(domain_)) unreachable->Distrust();
    if (kind_ == Kind::Stranger) end();
    return;
  }
  site_ = *std::move(connection);
  if (kind_ == Kind::Stranger) return converse();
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
    if (connection_->Failure()) end();
  });
  Site* const site = sources_.SiteOf(domain_);
  if (needsProxyHeader_ || !site || site->RecognizeItself(received_)) return end();
  if (site->CurrentState() == Site::State::LookingUp) return wait(siteLookUp, &Visit::leadAway);
  if (site->CurrentState() == Site::State::Missing) return end();

  become(Kind::Stranger);
  if (site_) converse();
  else if (!dial_) callSite(*site);
}

void Visit::converse() {
  copy_ = std::make_unique<TwoWayCopy>(
      sources_.Loop, std::make_unique<RereadStream>(received_.substr(told_), std::move(connection_)),
      std::move(site_),
      TwoWayCopy::Hooks{
          .Uploaded = [](std::size_t) {}, .Downloaded = [](std::size_t) {}, .Ended = [this] { end(); }},
      TwoWayCopy::AtOnce);
}

void Visit::end() {
  const auto ended = hooks_.Ended;  // it destroys this object
  ended();
}

void Visit::endIfLeft(const net::Stream& client) {
  if (client.Failure() || client.AtEnd()) end();
}

void Visit::wait(std::chrono::milliseconds time, void (Visit::*next)()) {
  next_ = next;
  timer_.SetAt(std::chrono::steady_clock::now() + time);
}

}  // namespace servers::mtproto
