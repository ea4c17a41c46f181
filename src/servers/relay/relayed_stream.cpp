#include "servers/relay/relayed_stream.h"

namespace servers {

RelayedStream::RelayedStream(net::Loop& loop, const Relay& relay, const std::string& email,
                             const Address& target, std::unique_ptr<net::Stream> client, Hooks hooks)
    : loop_(loop), hooks_(std::move(hooks)), client_(std::move(client)) {
  client_->OnChange([this] {
    if (client_->Failure()) end({});
  });
  dial_ = std::make_unique<RelayDial>(loop, relay, SocksRequest::Command::Connect, email, target,
                                      [this](Result<RelayDial::Opened> opened) { open(std::move(opened)); });
}

void RelayedStream::open(Result<RelayDial::Opened> opened) {
  const auto dial = std::move(dial_);
  if (!opened) {
    client_->CloseWrite();
    return end(tl::unexpected(std::move(opened).error()));
  }
  hooks_.Opened();
  copy_ = std::make_unique<TwoWayCopy>(
      loop_, std::move(client_), std::move(opened->Connection),
      TwoWayCopy::Hooks{
          .Uploaded = hooks_.Uploaded, .Downloaded = hooks_.Downloaded, .Ended = [this] { end({}); }});
}

void RelayedStream::end(Result<void> reason) const {
  const auto ended = hooks_.Ended;  // it may destroy this object
  ended(std::move(reason));
}

}  // namespace servers
