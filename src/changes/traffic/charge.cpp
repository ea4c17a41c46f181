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

template <class T>
bool logged(const char* what, const Result<T>& done) {
  if (!done) logger::Warning("{} {}", what, done.error().Text);
  return done.has_value();
}

constexpr const char* notBooked = "add inbound traffic failed:";
constexpr int lastAttempts = 3;

}  // namespace

Result<Charge::Outcome> Charge::AddTraffic(const std::vector<core::Traffic>& tags,
                                           const std::vector<ClientTraffic>& clients) {
  return run([&](store::Write& write) -> Result<void> {
    TRY(addToInbounds(write, tags, store::CountedBy::Core));
    return AddClientTraffic(write, clients);
  });
}

void Charge::EnforceLimits() { logged("limits are not enforced yet:", AddTraffic({}, {})); }

bool Charge::SettleTraffic() {
  return keepUnless(logged(notBooked, run([this](store::Write& write) { return addUnbooked(write); })));
}

bool Charge::BookTraffic() {
  if (uncharged_.IsEmpty()) return true;
  const auto add = [this](store::Write& write) {
    write.MustLast = false;
    return addUnbooked(write);
  };
  return keepUnless(logged(notBooked, sources_.Writer.Run(add)));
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
  logged("keep uncharged traffic on disk:", uncharged_.Keep());
  return false;
}

void Charge::ForgetUncharged() {
  const auto forget = [this](store::Write&) -> Result<void> {
    uncharged_.Forget();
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
  const auto starts = TRY(FindDelayedStarts(write, sums));
  if (const auto added = store::AddClientTraffic(write, sums); !added)
    return Wrap(added.error(), "update traffic for {} clients", sums.ByName().size());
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
  if (!logged("add outbound traffic failed:", db::Savepoint(write, add)))
    write.OnCommit([this, tags = std::move(tags)] { uncharged_.Add({.Tags = tags}); });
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
