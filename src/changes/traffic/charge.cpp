#include "changes/traffic/charge.h"

#include "base/logger.h"
#include "changes/traffic/lifecycle.h"
#include "db/expressions.h"

namespace changes {
namespace {

Result<store::TrafficSums> sumsOfInbounds(db::Handle& handle, std::vector<core::Traffic> tags) {
  std::erase_if(tags, [](const core::Traffic& traffic) { return !traffic.IsInbound; });
  return store::SumsOfRows(handle, store::TagsOfInbounds, tags, &core::Traffic::InboundID,
                           &core::Traffic::Tag);
}

void logSteps(const TrafficBatch& batch) {
  if (!batch.RenewedEmails.empty()) logger::Debug("{} clients renewed", batch.RenewedEmails.size());
  if (batch.DisabledClients) logger::Debug("{} clients disabled", batch.DisabledClients);
  if (!batch.DisabledInbounds.empty()) logger::Debug("{} inbounds disabled", batch.DisabledInbounds.size());
}

template <class T>
bool logged(const char* what, const Result<T>& done) {
  if (!done) logger::Warning("{} {}", what, done.error().Text);
  return done.has_value();
}

constexpr const char* inboundsFailed = "add inbound traffic failed:";

}  // namespace

Result<Charge::Outcome> Charge::AddTraffic(const std::vector<core::Traffic>& tags,
                                           const std::vector<ClientTraffic>& clients) {
  return run([&](store::Write& write) -> Result<void> {
    TRY(store::AddInboundTraffic(write, TRY(sumsOfInbounds(write, tags)), store::CountedBy::Core));
    return AddClientTraffic(write, clients);
  });
}

void Charge::EnforceLimits() { logged("limits are not enforced yet:", AddTraffic({}, {})); }

void Charge::SettleTraffic() {
  logged(inboundsFailed, run([this](store::Write& write) { return addUnbooked(write); }));
  bookOutbounds();
}

bool Charge::BookCoreTraffic() {
  const bool booked = logged(inboundsFailed, sources_.Writer.Run([this](store::Write& write) {
    write.MustLast = false;
    return addUnbooked(write);
  }));
  return bookOutbounds() && booked;
}

void Charge::ForgetUncharged() {
  const auto forget = [this](store::Write&) -> Result<void> {
    booking_.Forget();
    sources_.Xray.Counters().DropUntilRestart();
    return {};
  };
  logged("forget uncharged traffic failed:", sources_.Writer.Run(forget));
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
  if (!logged("traffic lifecycle maintenance failed after traffic commit:", done)) {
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
  if (const auto added = store::AddClientTraffic(write, sums); !added)
    return Wrap(added.error(), "update traffic for {} clients", sums.ByName().size());

  const auto starts = TRY(FindDelayedStarts(write, sums));
  if (starts.empty()) return {};
  // The traffic counts even if the start fails; the client then starts with its next traffic.
  const auto batch = std::make_shared<TrafficBatch>();
  write.MustLast = true;
  const Result<void> started = db::Savepoint(write, [&]() -> Result<void> {
    TRY(StartDelayedClients(write, starts, *batch));
    return batch->Store(write);
  });
  if (logged("AddClientTraffic update inbounds", started))
    write.AfterCommit([this, batch] { tellReaders(*batch); });
  return {};
}

// What is owed is read and marked as booked within the writer's turn, so that no two callers charge the same
// bytes.
Result<void> Charge::addUnbooked(store::Write& write) {
  core::TrafficCounters& counters = sources_.Xray.Counters();
  TRY(booking_.Resolve(write));
  core::CoreTraffic owed = counters.Unbooked();
  TRY(store::AddInboundTraffic(write, TRY(sumsOfInbounds(write, owed.Tags)), store::CountedBy::Core));
  TRY(AddClientTraffic(write, owed.Clients));
  return booking_.OnCommit(write, [&counters, owed = std::move(owed)] { counters.BookInbounds(owed); });
}

bool Charge::bookOutbounds() {
  core::TrafficCounters& counters = sources_.Xray.Counters();
  const auto addOwed = [&](store::Write& write) -> Result<void> {
    write.MustLast = false;
    TRY(booking_.Resolve(write));
    const core::CoreTraffic owed{.Tags = counters.Unbooked().Tags};
    store::TrafficSums sums;
    for (const core::Traffic& traffic : owed.Tags)
      if (traffic.IsOutbound) sums.Add(traffic.Tag, traffic.Up, traffic.Down);
    TRY(store::AddOutboundTraffic(write, sums));
    return booking_.OnCommit(write, [&counters, owed] { counters.BookOutbounds(owed); });
  };
  return logged("add outbound traffic failed:", sources_.Writer.Run(addOwed));
}

Result<void> Charge::enforceLimits(store::Write& write, TrafficBatch& batch) {
  if (const auto done = AutoRenewClients(write, sources_.Settings, batch); !done)
    return Wrap(done.error(), "renew clients");
  if (const auto done = ResumeClients(write, batch); !done) return Wrap(done.error(), "resume clients");
  if (const auto done = DisableInvalidClients(write, batch); !done)
    return Wrap(done.error(), "disable invalid clients");
  if (const auto done = SwitchInbounds(write, batch); !done) return Wrap(done.error(), "switch inbounds");
  write.MustLast = batch.HasChanges();
  write.OnCommit([this, &batch] { tellCore(batch); });
  return batch.Store(write);
}

}  // namespace changes
