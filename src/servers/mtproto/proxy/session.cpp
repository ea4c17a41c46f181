// The client's header names the data centre, dial_ connects to it, and copy_ joins the two. From the header
// on, isServed_ is true, and the session counts among those that are served and in its client's connections
// until it is destroyed. One of stream_ and copy_ always has the client's connection.
#include "servers/mtproto/proxy/session.h"

#include "base/logging/logger.h"
#include "servers/mtproto/proxy/centres.h"

namespace servers::mtproto {
namespace {

using namespace std::chrono_literals;

constexpr auto headerPatience = 30s;  // apps keep connections ready that they don't use yet
constexpr auto mostQuiet = 5min;  // apps that are awake send something each minute

}  // namespace

Session::Session(const Sources& sources, std::unique_ptr<net::Stream> connection, ClientPtr client,
                 std::string answer, Hooks hooks)
    : sources_(sources),
      hooks_(std::move(hooks)),
      client_(std::move(client)),
      stream_(std::make_unique<ClientStream>(std::move(connection), std::move(answer))),
      timer_(sources.Loop, [this] { hooks_.Ended(); }) {
  stream_->OnChange([this] { readHeader(); });
  endAfter(headerPatience);
}

Session::~Session() {
  if (!isServed_) return;
  --client_->Connections;
  --sources_.Served;
}

void Session::readHeader() {
  const std::string_view bytes = stream_->Peek();
  const std::size_t taken = std::min(bytes.size(), HeaderSize - header_.size());
  header_ += bytes.substr(0, taken);
  stream_->Consume(taken);
  if (header_.size() < HeaderSize) return endIfLeft();
  if (auto header = ReadHeader(header_, client_->Key)) return serve(*std::move(header));
  stream_->OnChange([this] { ignore(); });
  endAfter(mostQuiet);
}

void Session::serve(ClientHeader header) {
  const std::int64_t most = sources_.Settings.MaxConnections;
  const std::vector<net::Endpoint> addresses =
      InOrder(AddressesOf(header.Centre), sources_.Settings.Addresses);
  if (addresses.empty() || (most > 0 && sources_.Served >= most)) return hooks_.Ended();
  isServed_ = true;
  ++client_->Connections;
  ++sources_.Served;
  timer_.Cancel();
  stream_->OnChange([this] { endIfLeft(); });

  SealedHeader sealed = Seal(HeaderForCentre(header));
  stream_->Reencrypt(std::move(header.FromClient), std::move(sealed.ToCentre));
  dial_ = std::make_unique<Dial>(
      sources_.Loop, addresses, sources_.Settings.Upstream, sealed.Bytes,
      [this, centre = header.Centre](Dial::Outcome connection) {
        if (!connection) {
          logger::Info("data centre {}: {}", centre, connection.error().Text);
          return hooks_.Ended();
        }
        copy_ = std::make_unique<TwoWayCopy>(
            sources_.Loop, std::move(stream_), *std::move(connection),
            TwoWayCopy::Hooks{.Uploaded = [this](std::size_t bytes) { count(client_->BytesIn, bytes); },
                              .Downloaded = [this](std::size_t bytes) { count(client_->BytesOut, bytes); },
                              .Ended = [this] { hooks_.Ended(); }},
            TwoWayCopy::AtOnce, mostQuiet);
      });
}

// For a client that has the secret, but sends what no data centre understands.
void Session::ignore() {
  while (!stream_->Peek().empty()) stream_->Consume(stream_->Peek().size());
  endIfLeft();
}

void Session::count(std::atomic<std::int64_t>& direction, std::size_t bytes) const {
  const auto more = static_cast<std::int64_t>(bytes);
  direction += more;
  client_->Used += more;
  if (client_->IsUsedUp()) hooks_.UsedUp();
}

void Session::endIfLeft() {
  if (stream_->Failure() || stream_->AtEnd()) hooks_.Ended();
}

void Session::endAfter(std::chrono::milliseconds time) { timer_.SetAt(net::Now() + time); }

}  // namespace servers::mtproto
