#include "servers/relay/gate.h"

#include "base/threads/context.h"
#include "model/protocols.h"

namespace servers {
namespace {

constexpr std::size_t mostWaitingDials = 4096;
constexpr std::ptrdiff_t mostWaitingOfOne = 64;  // a client without an account dials on and on

}  // namespace

std::unique_ptr<RelayGate::Place> RelayGate::Enter(net::Loop& loop, std::int64_t inboundId,
                                                   const std::string& email, Admitted admitted) {
  const LockGuard lock(mutex_);
  const auto dial = std::make_shared<Dial>(Dial{loop, inboundId, email, std::move(admitted)});
  const auto waitsToo = [&](const auto& other) { return !other->IsAdmitted && other->Email == email; };
  const bool passes = admits(*dial);
  if (!passes &&
      (waiting_ >= mostWaitingDials || std::ranges::count_if(dials_, waitsToo) >= mostWaitingOfOne))
    return nullptr;
  const auto place = dials_.insert(dials_.end(), dial);
  ++waiting_;
  if (passes) admit(dial);
  return std::make_unique<Place>(*this, place);
}

bool RelayGate::ReadyFor(std::int64_t inboundId) const {
  const LockGuard lock(mutex_);
  return ready_ && inboundId_ == inboundId;
}

void RelayGate::Invalidate(std::int64_t inboundId) {
  const LockGuard lock(mutex_);
  ready_ = false;
  inboundId_ = inboundId;
  accounts_.clear();
}

void RelayGate::SetAccountOf(AccountOf accountOf) {
  const LockGuard lock(mutex_);
  accountOf_ = std::move(accountOf);
  admitWaiting();
}

Result<RelayUpdate> RelayGate::BeginUpdate(net::Moment deadline) {
  UniqueLock lock(mutex_);
  const auto expired = [] { return FailAs(Expired, "context deadline exceeded"); };
  if (!changed_.wait_until(lock, deadline, [this]() REQUIRES(mutex_) { return !updating_; }))
    return expired();
  updating_ = paused_ = true;
  if (changed_.wait_until(lock, deadline, [this]() REQUIRES(mutex_) { return admitted_ == 0; }))
    return RelayUpdate(*this);
  lock.unlock();
  endUpdate([] {});
  return expired();
}

bool RelayGate::admits(const Dial& dial) const {
  return !paused_ && ready_ && dial.InboundId == inboundId_ && accounts_.contains(accountOf_(dial.Email));
}

void RelayGate::admit(const std::shared_ptr<Dial>& dial) {
  dial->IsAdmitted = true;
  --waiting_;
  ++admitted_;
  // The dial may leave before its loop gets to this.
  dial->Loop.Post([weak = std::weak_ptr(dial), account = accountOf_(dial->Email)] {
    if (const auto present = weak.lock()) present->Admitted(account);
  });
}

void RelayGate::admitWaiting() {
  for (const auto& dial : dials_)
    if (!dial->IsAdmitted && admits(*dial)) admit(dial);
}

void RelayGate::leave(Dials::iterator place) {
  const LockGuard lock(mutex_);
  --((*place)->IsAdmitted ? admitted_ : waiting_);
  dials_.erase(place);
  if (admitted_ == 0) changed_.notify_all();
}

void RelayGate::endUpdate(const std::function<void()>& change) {
  const LockGuard lock(mutex_);
  change();
  updating_ = paused_ = false;
  admitWaiting();
  changed_.notify_all();
}

RelayUpdate::~RelayUpdate() {
  if (gate_) gate_->endUpdate([] {});
}

void RelayUpdate::Finish(std::int64_t inboundId, std::vector<std::string> accounts) && {
  RelayGate& gate = *std::exchange(gate_, nullptr);
  gate.endUpdate([&]() REQUIRES(gate.mutex_) {
    gate.ready_ = true;
    gate.inboundId_ = inboundId;
    gate.accounts_ = {std::make_move_iterator(accounts.begin()), std::make_move_iterator(accounts.end())};
  });
}

void RelayUpdate::FinishUnready(std::int64_t inboundId) && {
  RelayGate& gate = *std::exchange(gate_, nullptr);
  gate.endUpdate([&]() REQUIRES(gate.mutex_) {
    gate.ready_ = false;
    gate.inboundId_ = inboundId;
    gate.accounts_.clear();
  });
}

RelayGate* RelayGates::At(std::int64_t port) {
  if (!FindRelayedProtocol(port)) return nullptr;
  const LockGuard lock(mutex_);
  const auto [gate, isNew] = gates_.try_emplace(port, ports_);
  if (isNew) gate->second.SetAccountOf(accountOf_);
  return &gate->second;
}

void RelayGates::SetAccountOf(const RelayGate::AccountOf& accountOf) {
  const LockGuard lock(mutex_);
  accountOf_ = accountOf;
  for (auto& [port, gate] : gates_) gate.SetAccountOf(accountOf);
}

}  // namespace servers
