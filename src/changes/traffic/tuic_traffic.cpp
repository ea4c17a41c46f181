/*
 * Moves the counts of the TUIC servers into the database in batches, each with an ID that is
 * stored as a receipt in the same write as its charge. A run replays the journal, applies the
 * stored instances, retries the owed batch and then charges a new one. At shutdown the batches go
 * through the journal instead. The mutex is held throughout both, as they share owed_ and
 * settled_.
 */
#include "changes/traffic/tuic_traffic.h"

#include "base/logger.h"
#include "base/random.h"
#include "store/traffic/receipts.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

constexpr std::chrono::seconds activeWindow(30);
constexpr UnixMs onlineWindow = 20'000;
constexpr UnixMs usualInterval = 10'000;
constexpr int flushAttempts = 3;

std::vector<ClientTraffic> recordsOf(const TuicBatch& batch) {
  std::vector<ClientTraffic> records;
  for (const auto& delta : batch.Deltas) {
    ClientTraffic& record = records.emplace_back();
    record.Email = delta.Email;
    record.Up = delta.Up;
    record.Down = delta.Down;
    record.TuicTrafficID = delta.TrafficID;
  }
  return records;
}

void addIdle(std::vector<ClientTraffic>& records, const std::vector<std::string>& activeEmails) {
  std::unordered_set<std::string> known;
  for (const ClientTraffic& record : records) known.insert(record.Email);
  for (const std::string& email : activeEmails)
    if (known.insert(email).second) records.emplace_back().Email = email;
}

}  // namespace

std::optional<TuicNews> TuicTraffic::Run() {
  const std::lock_guard lock(mutex_);
  const auto replayed = journal_.Replay(std::bind_front(&TuicTraffic::addTuicTrafficBatch, this));
  if (!replayed) logger::Warning("tuic job: recover traffic journal failed: {}", replayed.error().Text);
  const auto served = sources_.Sync.ApplyAll();
  if (!served) {
    logger::Warning("tuic job: get desired instances failed: {}", served.error().Text);
    return std::nullopt;
  }

  const std::vector<std::string> active = sources_.Servers.GetActiveClients(activeWindow);
  TuicNews news;
  // Clients is filled before the charge is known to succeed, but the news is returned only if it
  // did.
  const Result<void> charged = chargeCounted(news.Clients);
  if (!charged) logger::Warning("tuic job: add traffic failed: {}", charged.error().Text);
  showOnline(active, *served);
  if (!charged) return std::nullopt;

  const UnixMs now = clock_();
  // The time since the last run that returned news: 112,000 after 100,000 gives 12,000 ms. Without
  // an earlier one it is 10,000.
  news.Interval = std::chrono::milliseconds(lastNews_ && now > lastNews_ ? now - lastNews_ : usualInterval);
  lastNews_ = now;
  addIdle(news.Clients, active);
  return news;
}

Result<void> TuicTraffic::FlushStoppedTraffic() {
  const std::lock_guard lock(mutex_);
  std::vector<TuicBatch> batches;
  // collect() overwrites owed_, so an older batch is moved out first. There are at most two
  // batches, each with its own ID.
  if (owed_) batches.push_back(*std::exchange(owed_, std::nullopt));
  collect();
  if (owed_) batches.push_back(*std::exchange(owed_, std::nullopt));
  for (const TuicBatch& batch : batches) {
    const Result<void> stored = journal_.Store(batch);
    // The database is tried directly only if the journal can't take the batch. If both fail, the
    // flush stops here.
    if (!stored && !addTuicTrafficBatch(batch)) return Wrap(stored.error(), "persist TUIC shutdown journal");
  }
  Result<void> replayed;
  // Three attempts with 100 ms between them, so at most 200 ms of sleeping. Batches that are still
  // in the journal can be replayed later.
  for (int attempt = 1; attempt <= flushAttempts; ++attempt) {
    replayed = journal_.Replay(std::bind_front(&TuicTraffic::addTuicTrafficBatch, this));
    if (replayed) return {};
    if (attempt < flushAttempts) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  return Wrap(std::move(replayed).error(), "TUIC traffic retained in durable journal");
}

// What an earlier run may have failed to charge goes first, under the id that it had then.
Result<void> TuicTraffic::chargeCounted(std::vector<ClientTraffic>& charged) {
  TRY(chargeOwed());
  collect();
  if (!owed_) return {};
  // Copied before the charge, because chargeOwed empties owed_. An older batch charged above isn't
  // part of the news.
  charged = recordsOf(*owed_);
  TRY(chargeOwed());
  TRY(sources_.Charge.AddTraffic({}, {}));  // enforces the limits
  return {};
}

// On failure owed_ keeps its batch and ID, which lets the next attempt recognize a charge that did
// get through.
Result<void> TuicTraffic::chargeOwed() {
  if (!owed_) return {};
  TRY(addTuicTrafficBatch(*owed_));
  settled_ = std::exchange(owed_, std::nullopt)->ID;
  return {};
}

Result<void> TuicTraffic::addTuicTrafficBatch(const TuicBatch& batch) {
  return sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    if (!settled_.empty()) TRY(store::DeleteReceipt(write, settled_));
    // False means that the receipt exists, so the batch was charged before. If a commit of 500
    // bytes succeeded but was reported as failed, the retry ends here as a success and adds
    // nothing.
    if (!TRY(store::AddReceipt(write, batch.ID))) return {};
    return sources_.Charge.AddClientTraffic(write, recordsOf(batch));
  });
}

void TuicTraffic::collect() {
  auto deltas = sources_.Servers.CollectClientTraffic();
  // Without deltas owed_ stays as it is. Otherwise it is replaced, so callers must have charged or
  // moved out what it held.
  if (!deltas.empty()) owed_ = TuicBatch{.ID = NewUuid(), .Deltas = std::move(deltas)};
}

void TuicTraffic::showOnline(const std::vector<std::string>& emails,
                             const std::vector<std::string>& inboundTags) {
  if (!emails.empty()) {
    const auto bumped =
        sources_.Writer.Run([&](store::Write& write) { return store::BumpClientsLastOnline(write, emails); });
    if (!bumped)
      logger::Warning("tuic job: bump last online for tuic clients failed: {}", bumped.error().Text);
  }
  sources_.Xray.Online().RefreshLocalOnline(emails, inboundTags, clock_(), onlineWindow);
}

}  // namespace changes
