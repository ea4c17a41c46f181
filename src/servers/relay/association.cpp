#include "servers/relay/association.h"

namespace servers {
namespace {

constexpr std::size_t mostUnsent = 64 << 10;  // bytes
constexpr std::size_t costOfWaiting = 256;  // beside the payload

}  // namespace

RelayAssociation::RelayAssociation(net::Loop& loop, const Relay& relay, const std::string& id,
                                   ByteBudget& pending, Hooks hooks)
    : pending_(pending), hooks_(std::move(hooks)) {
  dial_ = std::make_unique<RelayDial>(loop, relay, id, std::nullopt,
                                      [this](Result<RelayDial::Opened> opened) { open(std::move(opened)); });
}

Result<void> RelayAssociation::Send(const Address& target, std::string_view payload) {
  if (payload.size() > LargestRelayedDatagram)
    return Fail("a datagram of {} bytes is too large", payload.size());
  const std::size_t cost = payload.size() + costOfWaiting;
  if (unsent_.size() + cost > mostUnsent || !pending_.Take(cost))
    return FailAs(PendingLimit, "too many datagrams wait");
  cost_ += cost;
  AppendDatagram(unsent_, first_ ? DatagramPlace::Later : DatagramPlace::First, target, payload);
  if (!first_) first_ = target;
  unsentPayload_ += payload.size();
  transmit();
  return {};
}

void RelayAssociation::open(Result<RelayDial::Opened> opened) {
  dial_.reset();
  if (!opened) return hooks_.Ended(tl::unexpected(std::move(opened).error()));
  connection_ = *std::move(opened);
  connection_->OnChange([this] { run(); });
  hooks_.Opened();
  transmit();
}

void RelayAssociation::run() {
  transmit();
  receive();
  if (const auto failure = connection_->Failure()) return hooks_.Ended(tl::unexpected(*failure));
  if (connection_->AtEnd()) hooks_.Ended({});
}

void RelayAssociation::transmit() {
  if (!connection_ || unsent_.empty()) return;
  unsent_.erase(0, connection_->Write(unsent_));
  if (!unsent_.empty()) return;
  pending_.Return(std::exchange(cost_, 0));
  hooks_.Sent(std::exchange(unsentPayload_, 0));
}

void RelayAssociation::receive() {
  const std::string_view arrived = connection_->Peek();
  if (!received_.empty()) received_ += arrived;
  std::string_view rest = received_.empty() ? arrived : received_;
  while (true) {
    const auto frame = ReadRelayedFrame(rest);
    if (!frame) return hooks_.Ended(tl::unexpected(frame.error()));
    if (frame->Size == 0) break;
    if (frame->IsEnd) return hooks_.Ended({});
    if (frame->Payload && first_) hooks_.Received(frame->Source.value_or(*first_), *frame->Payload);
    rest.remove_prefix(frame->Size);
  }
  received_ = std::string(rest);
  connection_->Consume(arrived.size());
}

}  // namespace servers
