#include "servers/relay/relayed_stream.h"

namespace servers {

RelayedStream::RelayedStream(net::Loop& loop, const Relay& relay, const std::string& id,
                             const Address& target, std::unique_ptr<net::Stream> client, Hooks hooks)
    : loop_(loop), hooks_(std::move(hooks)), client_(std::move(client)) {
  client_->OnChange([this] {
    if (client_->Failure()) hooks_.Ended({});
  });
  dial_ = std::make_unique<RelayDial>(loop, relay, id, target,
                                      [this](Result<RelayDial::Opened> opened) { open(std::move(opened)); });
}

void RelayedStream::open(Result<RelayDial::Opened> opened) {
  dial_.reset();
  if (!opened) {
    client_->CloseWrite();
    return hooks_.Ended(tl::unexpected(std::move(opened).error()));
  }
  hooks_.Opened();
  copy_ = std::make_unique<TwoWayCopy>(loop_, std::move(client_), *std::move(opened),
                                       TwoWayCopy::Hooks{.Uploaded = hooks_.Uploaded,
                                                         .Downloaded = hooks_.Downloaded,
                                                         .Ended = [this] { hooks_.Ended({}); }});
}

}  // namespace servers
