#include "changes/traffic/server_traffic.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "store/traffic/charge.h"
#include "store/traffic/receipts.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

constexpr UnixMs serverOnlineWindow = 20'000;
constexpr UnixMs usualInterval = 10'000;
constexpr int flushAttempts = 3;

using Delta = servers::ClientTrafficDelta;

std::vector<ClientTraffic> recordsOf(const CountedTraffic& batch) {
  std::vector<ClientTraffic> records;
  for (const auto& delta : batch.Deltas) {
    if (delta.Email.empty()) continue;
    ClientTraffic& record = records.emplace_back();
    record.Email = delta.Email;
    record.Up = delta.Up;
    record.Down = delta.Down;
    record.TrafficID = delta.TrafficID;
  }
  return records;
}

Result<store::TrafficSums> sumsOfDeltas(db::Handle& handle, std::vector<Delta> deltas) {
  std::erase_if(deltas, [](const Delta& delta) { return delta.InboundTag.empty(); });
  return store::SumsOfRows(handle, store::TagsOfInbounds, deltas, &Delta::InboundID, &Delta::InboundTag);
}

void addIdle(std::vector<ClientTraffic>& records, const std::vector<std::string>& activeEmails) {
  std::unordered_set<std::string> known;
  for (const ClientTraffic& record : records) known.insert(record.Email);
  for (const std::string& email : activeEmails)
    if (known.insert(email).second) records.emplace_back().Email = email;
}

}  // namespace

std::span<const Field> CountedTraffic::Fields() {
  static constexpr Field fields[] = {Key<&CountedTraffic::ID>("id"),
                                     Nested<&CountedTraffic::Deltas>("deltas")};
  return fields;
}

// What the servers have counted becomes a batch with an id, which is owed until its charge is known to have
// committed. One batch at most is owed, as the next is collected only when that is charged. Whether the
// database has a batch whose commit was never answered tells its receipt, which goes with the charge of the
// next.

std::optional<ServerNews> ServerTraffic::Run() {
  const LockGuard lock(mutex_);
  const auto replayed = chargeJournal();
  if (!replayed)
    logger::Warning("{} job: recover traffic journal failed: {}", Protocol(), replayed.error().Text);
  const auto served = sync_.ApplyAll();
  if (!served) {
    logger::Warning("{} job: get desired instances failed: {}", Protocol(), served.error().Text);
    return std::nullopt;
  }

  ServerNews news{.Protocol = Protocol()};
  const Result<void> charged = chargeCounted(news.Clients);
  const auto active = sync_.Servers.GetActiveClients();  // as the collection has found them
  if (!charged) logger::Warning("{} job: add traffic failed: {}", Protocol(), charged.error().Text);
  showOnline(active, *served);
  if (!charged) return std::nullopt;
  if (!news.Clients.empty()) journal_.KeepRoom();  // the disk may be full at the end

  const UnixMs now = clock_();
  news.Interval = std::chrono::milliseconds(lastNews_ && now > lastNews_ ? now - lastNews_ : usualInterval);
  lastNews_ = now;
  addIdle(news.Clients, active);
  return news;
}

Result<void> ServerTraffic::End() {
  // An admin can still make the core restart, which applies what is stored to the servers.
  sync_.Servers.End();
  const LockGuard lock(mutex_);
  std::vector<CountedTraffic> batches;
  if (owed_) batches.push_back(*std::exchange(owed_, std::nullopt));
  collect();
  if (owed_) batches.push_back(*std::exchange(owed_, std::nullopt));
  Result<void> kept;
  for (const CountedTraffic& batch : batches) {
    const Result<void> stored = journal_.Store(batch);
    if (!stored && !charge(batch)) kept = Wrap(stored.error(), "persist traffic journal");
  }
  Result<void> replayed;
  for (int attempt = 1; attempt <= flushAttempts; ++attempt) {
    replayed = chargeJournal();
    if (replayed) return kept;
    if (attempt < flushAttempts) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  return Wrap(std::move(replayed).error(), "traffic retained in durable journal");
}

void ServerTraffic::Forget() {
  sync_.Servers.StopAll();
  const LockGuard lock(mutex_);
  std::ignore = sync_.Servers.CollectClientTraffic();
  owed_.reset();
  settled_.clear();
  if (const auto cleared = journal_.Clear(); !cleared)
    logger::Warning("{} job: clear traffic journal failed: {}", Protocol(), cleared.error().Text);
}

// What an earlier run may have failed to charge goes first, under the id that it had then.
Result<void> ServerTraffic::chargeCounted(std::vector<ClientTraffic>& charged) {
  TRY(chargeOwed());
  collect();
  if (!owed_) return {};
  charged = recordsOf(*owed_);
  TRY(chargeOwed());
  if (const auto enforced = sources_.Charge.AddTraffic({}, {}); !enforced)
    logger::Warning("{} job: enforce the limits failed: {}", Protocol(), enforced.error().Text);
  return {};
}

Result<void> ServerTraffic::chargeOwed() {
  if (!owed_) return {};
  TRY(charge(*owed_));
  settled_ = std::exchange(owed_, std::nullopt)->ID;
  return {};
}

Result<void> ServerTraffic::charge(const CountedTraffic& batch) {
  return sources_.Writer.Run([&, settled = settled_](store::Write& write) -> Result<void> {
    if (!settled.empty()) TRY(store::DeleteReceipt(write, settled));
    if (!TRY(store::AddReceipt(write, batch.ID))) return {};
    TRY(store::AddInboundTraffic(write, TRY(sumsOfDeltas(write, batch.Deltas)), store::CountedBy::Server));
    return sources_.Charge.AddClientTraffic(write, recordsOf(batch));
  });
}

// If the process is killed between a charge and the deletion of the file, the receipt tells the next one.
Result<void> ServerTraffic::chargeJournal() {
  for (const std::string& id : TRY(journal_.List())) {
    TRY(charge(TRY(journal_.Read<CountedTraffic>(id))));
    TRY(journal_.Remove(id));
  }
  return {};
}

void ServerTraffic::collect() {
  auto deltas = sync_.Servers.CollectClientTraffic();
  if (!deltas.empty()) owed_ = CountedTraffic{.ID = NewUuid(), .Deltas = std::move(deltas)};
}

void ServerTraffic::showOnline(const std::vector<std::string>& emails,
                               const std::vector<std::string>& inboundTags) {
  if (!emails.empty()) {
    const auto bumped = sources_.Writer.Run([&](store::Write& write) {
      write.MustLast = false;
      return store::BumpClientsLastOnline(write, emails);
    });
    if (!bumped)
      logger::Warning("{0} job: bump last online for {0} clients failed: {1}", Protocol(),
                      bumped.error().Text);
  }
  sources_.Xray.Online().RefreshLocalOnline(emails, inboundTags, clock_(), serverOnlineWindow);
}

}  // namespace changes
