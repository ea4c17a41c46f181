#include "servers/mtproto/proxy/visit.h"

#include "base/encoding.h"
#include "base/logger.h"
#include "base/random.h"
#include "base/wireguard_keys.h"
#include "servers/mtproto/proxy/centres.h"
#include "servers/mtproto/proxy/proxy_protocol.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto helloPatience = 10s;
constexpr auto headerPatience = 30s;  // apps keep connections ready that they don't use yet
constexpr auto mostQuiet = 5min;  // apps that are awake send something each minute
constexpr auto siteLookUp = 100ms;

// Clients' clocks are a little wrong, and some send the time since their start.
constexpr UnixMs mostBehind = 20 * 60 * 1000;
constexpr UnixMs mostAhead = 10 * 60 * 1000;
constexpr UnixMs longestUptime = 1000 * UnixMs(24 * 3600 * 1000);

bool isTimely(UnixMs madeAt, UnixMs now) {
  return madeAt < longestUptime || (madeAt > now - mostBehind && madeAt < now + mostAhead);
}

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
  wait(helloPatience, &Visit::leadAway);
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
  if (received && !*received && !connection_->AtEnd()) return;
  if (!received || !*received || (*received)->Size < received_.size()) return leadAway();
  timer_.Cancel();
  connection_->OnChange([this] { endIfLeft(*connection_); });
  identify((*received)->Hello);
}

void Visit::identify(const Hello& hello) {
  domain_ = hello.Domain;
  if (!sources_.Clients.HasDomain(domain_)) return leadAway();
  const net::Ip& address = path_.Remote.Ip;
  const Recognized known = Recognize(hello, sources_.Clients.LatelyFrom(address, domain_));
  if (known.Client) return admit(hello, known);
  question_ = sources_.Finder.Ask(hello, address, [this, hello](const Recognized& recognized) {
    if (recognized.Client) admit(hello, recognized);
    else leadAway();
  });
  if (!question_) leadAway();
}

void Visit::admit(const Hello& hello, const Recognized& recognized) {
  const UnixMs now = sources_.Now();
  if (!recognized.Client->MayConnect(now) || !isTimely(recognized.MadeAt, now) ||
      !sources_.Replays.Use(hello.Mark(), now))
    return leadAway();
  client_ = recognized.Client;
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
  stream_->Recode(std::move(header.FromClient), std::move(sealed.ToCentre));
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
            TwoWayCopy::UploadEnd::Immediate, mostQuiet);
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
  const bool isTold = sources_.Settings.DomainFronting.ProxyProtocol;
  dial_ = std::make_unique<Dial>(
      sources_.Loop, site->Addresses(), nullptr, (isTold ? ProxyHeaderFor(path_) : "") + received_,
      [this](Dial::Outcome connection) {
        if (!connection) {
          if (Site* const unreachable = sources_.SiteOf(domain_)) unreachable->Distrust();
          return end();
        }
        copy_ = std::make_unique<TwoWayCopy>(
            sources_.Loop, std::move(connection_), *std::move(connection),
            TwoWayCopy::Hooks{
                .Uploaded = [](std::size_t) {}, .Downloaded = [](std::size_t) {}, .Ended = [this] { end(); }},
            TwoWayCopy::UploadEnd::Immediate);
      });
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
