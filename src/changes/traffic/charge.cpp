#include "changes/traffic/charge.h"

#include <thread>

#include "base/logging/logger.h"
#include "changes/traffic/lifecycle.h"
#include "db/expressions.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

Result<void> addToInbounds(store::Write& write, std::vector<core::Traffic> tags, store::CountedBy counter) {
  const bool isFromServer = counter == store::CountedBy::Server;
  std::erase_if(
      tags, [&](const auto& traffic) { return !traffic.IsInbound || traffic.IsFromServer != isFromServer; });
  const auto sums = TRY(
      store::SumsOfRows(write, store::TagsOfInbounds, tags, &core::Traffic::InboundID, &core::Traffic::Tag));
  return store::AddInboundTraffic(write, sums, counter);
}

void logSteps(const TrafficBatch& batch) {
  if (!batch.RenewedEmails.empty()) logger::Debug("{} clients renewed", batch.RenewedEmails.size());
  if (batch.DisabledClients) logger::Debug("{} clients disabled", batch.DisabledClients);
  if (!batch.DisabledInbounds.empty()) logger::Debug("{} inbounds disabled", batch.DisabledInbounds.size());
}

constexpr const char* notBooked = "add inbound traffic failed";
constexpr int lastAttempts = 3;

}  // namespace

Result<Charge::Outcome> Charge::AddTraffic(const std::vector<core::Traffic>& tags,
                                           const std::vector<ClientTraffic>& clients) {
  return run([&](store::Write& write) -> Result<void> {
    TRY(addToInbounds(write, tags, store::CountedBy::Core));
    return AddClientTraffic(write, clients);
  });
}

void Charge::EnforceLimits() { logger::WarnIfFailed(AddTraffic({}, {}), "limits are not enforced yet"); }

bool Charge::SettleTraffic() {
  const auto settled = run([this](store::Write& write) { return addUnbooked(write); });
  return keepUnless(!logger::WarnIfFailed(settled, notBooked));
}

bool Charge::BookTraffic() {
  if (uncharged_.IsEmpty()) return true;
  const auto add = [this](store::Write& write) {
    write.MustLast = false;
    return addUnbooked(write);
  };
  return keepUnless(!logger::WarnIfFailed(sources_.Writer.Run(add), notBooked));
}

Result<void> Charge::BookLastTraffic() {
  std::ignore = uncharged_.Keep();  // the panel may be killed while its database hangs
  for (int attempt = 1; attempt <= lastAttempts; ++attempt) {
    if (BookTraffic() && uncharged_.IsEmpty()) return {};
    if (attempt < lastAttempts) std::this_thread::sleep_for(200ms);
  }
  return uncharged_.Keep();
}

// Keeps what isn't booked on disk now and then: the panel may be killed before the database is back.
bool Charge::keepUnless(bool isBooked) {
  const auto now = std::chrono::steady_clock::now();
  if (isBooked || now < mayKeepFrom_.load()) return isBooked;
  mayKeepFrom_ = now + 1min;
  logger::WarnIfFailed(uncharged_.Keep(), "keep uncharged traffic on disk");
  return false;
}

void Charge::ForgetUncharged() {
  const auto forget = [this](store::Write&) -> Result<void> {
    uncharged_.Forget();
    return {};
  };
  logger::WarnIfFailed(sources_.Writer.Run(forget), "forget uncharged traffic failed");
}

Result<Charge::Outcome> Charge::run(const store::Writer::Work& count) {
  bool isCounted = false;
  TrafficBatch batch;
  const store::Writer::Work writes[] = {
      [&](store::Write& write) {
        write.MustLast = false;
        write.OnCommit([&] { isCounted = true; });
        return count(write);
      },
      [&](store::Write& write) { return enforceLimits(write, batch); },
  };
  const Result<void> done = sources_.Writer.RunInTurn(writes);
  if (!isCounted) return tl::unexpected(done.error());
  if (logger::WarnIfFailed(done, "traffic lifecycle maintenance failed after traffic commit")) {
    // If only the answer to its COMMIT was lost, no later charge finds these clients again.
    if (!batch.Inbounds.empty() || !batch.DisabledInbounds.empty())
      hooks_.CoreMayLack("clients whose limits were enforced", Haste::Soon);
    return Outcome();
  }

  logSteps(batch);
  tellReaders(batch);
  tellProtocolServers(batch);
  tellNodes(batch);
  return Outcome{.ClientsDisabled = batch.DisabledClients > 0};
}

Result<void> Charge::AddClientTraffic(store::Write& write, const std::vector<ClientTraffic>& clients) {
  if (clients.empty()) return {};
  const store::TrafficSums sums = TRY(store::SumsOfRows(write, store::EmailsOfTrafficRows, clients,
                                                        &ClientTraffic::TrafficID, &ClientTraffic::Email));
  const auto starts = TRY(FindDelayedStarts(write, sums));
  TRY(Wrap(store::AddClientTraffic(write, sums), "update traffic for {} clients", sums.ByName().size()));
  if (starts.empty()) return {};
  // The traffic counts even if the start fails; the client then starts with its next traffic.
  const auto batch = std::make_shared<TrafficBatch>();
  write.MustLast = true;
  const Result<void> started = db::Savepoint(write, [&]() -> Result<void> {
    TRY(StartDelayedClients(write, starts, *batch));
    return batch->Store(write);
  });
  if (!logger::WarnIfFailed(started, "AddClientTraffic update inbounds"))
    write.AfterCommit([this, batch] { tellReaders(*batch); });
  return {};
}

Result<void> Charge::addUnbooked(store::Write& write) {
  return uncharged_.ChargeAll(write, [&](const core::CoreTraffic& traffic) -> Result<void> {
    for (const auto counter : {store::CountedBy::Core, store::CountedBy::Server})
      TRY(addToInbounds(write, traffic.Tags, counter));
    TRY(AddClientTraffic(write, traffic.Clients));
    addOutbounds(write, traffic.Tags);
    return {};
  });
}

// Nobody pays for outbounds, so a failure here must not keep the clients' traffic from being charged.
void Charge::addOutbounds(store::Write& write, std::vector<core::Traffic> tags) {
  std::erase_if(tags, [](const core::Traffic& tag) { return !tag.IsOutbound; });
  store::TrafficSums sums;
  for (const core::Traffic& tag : tags) sums.Add(tag.Tag, tag.Up, tag.Down);
  const auto add = [&] { return store::AddOutboundTraffic(write, sums); };
  if (logger::WarnIfFailed(db::Savepoint(write, add), "add outbound traffic failed"))
    write.OnCommit([this, tags = std::move(tags)] { uncharged_.Add({.Tags = tags}); });
}

Result<void> Charge::enforceLimits(store::Write& write, TrafficBatch& batch) {
  TRY(Wrap(AutoRenewClients(write, sources_.Settings, batch), "renew clients"));
  TRY(Wrap(ResumeClients(write, batch), "resume clients"));
  TRY(Wrap(DisableInvalidClients(write, sources_.Settings, batch), "disable invalid clients"));
  TRY(Wrap(SwitchInbounds(write, hooks_, batch), "switch inbounds"));
  write.MustLast = batch.HasChanges();
  write.OnCommit([this, &batch] { tellCore(batch); });
  return batch.Store(write);
}

}  // namespace changes
