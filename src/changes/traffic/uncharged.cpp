#include "changes/traffic/uncharged.h"

#include "base/logging/logger.h"
#include "base/process/environment.h"
#include "base/random.h"
#include "store/traffic/receipts.h"

namespace changes {
namespace {

// What a client, an inbound or an outbound has moved, as it is stored on disk.
struct Moved {
  std::string Who;  // one of the names below
  std::int64_t Row = 0;  // the client's traffic row or the inbound; 0 if only the name is known
  std::string Name;
  std::int64_t Up = 0;  // bytes
  std::int64_t Down = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Moved::Who>("who"), Key<&Moved::Row>("row"),
                                       Key<&Moved::Name>("name"), Key<&Moved::Up>("up"),
                                       Key<&Moved::Down>("down")};
    return fields;
  }
};

constexpr const char* byClient = "client";
constexpr const char* byInbound = "inbound";
constexpr const char* byOutbound = "outbound";

struct StoredBatch {
  std::string ID;
  std::vector<Moved> Traffic;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&StoredBatch::ID>("id"), Nested<&StoredBatch::Traffic>("traffic")};
    return fields;
  }
};

StoredBatch toStore(const std::string& id, const core::CoreTraffic& traffic) {
  StoredBatch batch{.ID = id};
  for (const core::Traffic& tag : traffic.Tags)
    batch.Traffic.push_back(
        {tag.IsInbound ? byInbound : byOutbound, tag.InboundID, tag.Tag, tag.Up, tag.Down});
  for (const ClientTraffic& one : traffic.Clients)
    batch.Traffic.push_back({byClient, one.TrafficID, one.Email, one.Up, one.Down});
  return batch;
}

core::CoreTraffic fromStored(const StoredBatch& batch) {
  core::CoreTraffic traffic;
  for (const Moved& moved : batch.Traffic)
    if (moved.Who == byClient)
      traffic.Clients.push_back(
          {.Email = moved.Name, .Up = moved.Up, .Down = moved.Down, .TrafficID = moved.Row});
    else
      traffic.Tags.push_back({.IsInbound = moved.Who == byInbound,
                              .IsOutbound = moved.Who == byOutbound,
                              .Tag = moved.Name,
                              .Up = moved.Up,
                              .Down = moved.Down,
                              .InboundID = moved.Row});
  return traffic;
}

bool hasBytes(const core::CoreTraffic& traffic) {
  const auto moved = [](const auto& one) { return one.Up > 0 || one.Down > 0; };
  return std::ranges::any_of(traffic.Tags, moved) || std::ranges::any_of(traffic.Clients, moved);
}

}  // namespace

// Traffic is in the counters until a write that charges it is about to commit. From then on it is a sent
// batch, until a commit is known to have succeeded: whether the database has it tells its receipt. A batch on
// disk is a copy. Its file goes once the database would survive a power cut, and then its receipt.

UnchargedTraffic::UnchargedTraffic(core::TrafficCounters& counters, const Environment& environment)
    : counters_(counters),
      journal_(environment.GetDBFolderPath() + "/core-traffic-journal"),
      nextID_(NewUuid()) {}

bool UnchargedTraffic::IsEmpty() const {
  const LockGuard lock(mutex_);
  return hasReadJournal_ && sent_.empty() && counters_.Unbooked().Empty();
}

Result<void> UnchargedTraffic::ChargeAll(store::Write& write, const Add& add) {
  const LockGuard lock(mutex_);
  readJournal();
  Batch next{nextID_, counters_.Unbooked()};
  if (sent_.empty() && !hasBytes(next.Traffic)) {
    // Nothing costs a write on an idle panel, but a client may have connected for the first time.
    write.OnCommit([this, idle = next.Traffic] { counters_.Book(idle); });
    return add(next.Traffic);
  }
  for (const std::string& id : charged_) TRY(store::DeleteReceipt(write, id));
  for (const Batch& batch : sent_)
    if (TRY(store::AddReceipt(write, batch.ID))) TRY(add(batch.Traffic));
  TRY(store::AddReceipt(write, next.ID));
  TRY(add(next.Traffic));
  counters_.Book(next.Traffic);
  sent_.push_back(std::move(next));
  nextID_ = NewUuid();
  write.OnCommit([this, &write, forgotten = charged_.size()] { settle(write, forgotten); });
  return {};
}

// The write has committed, and with it the deletion of the first receipts of `charged_`.
void UnchargedTraffic::settle(store::Write& write, std::size_t forgotten) {
  const LockGuard lock(mutex_);
  charged_.erase(charged_.begin(), charged_.begin() + static_cast<std::ptrdiff_t>(forgotten));
  std::vector<std::string> ids;
  for (const Batch& batch : std::exchange(sent_, {})) ids.push_back(batch.ID);
  if (std::exchange(hasFiles_, false)) {
    write.MustLast = true;
    write.AfterCommit([this, ids = std::move(ids)] { removeFiles(ids); });
  } else {
    std::ranges::move(ids, std::back_inserter(charged_));
  }
  journal_.KeepRoom();
}

void UnchargedTraffic::removeFiles(const std::vector<std::string>& ids) {
  const LockGuard lock(mutex_);
  for (const std::string& id : ids)
    if (const auto removed = journal_.Remove(id)) charged_.push_back(id);
    else logger::Warning("traffic journal: {}", removed.error().Text);
}

Result<void> UnchargedTraffic::Keep() {
  const LockGuard lock(mutex_);
  readJournal();
  hasFiles_ = true;
  for (const Batch& batch : sent_) TRY(journal_.Store(toStore(batch.ID, batch.Traffic)));
  const core::CoreTraffic counted = counters_.Unbooked();
  return hasBytes(counted) ? journal_.Store(toStore(nextID_, counted)) : Result<void>();
}

void UnchargedTraffic::Forget() {
  const LockGuard lock(mutex_);
  counters_.DropUntilRestart();
  sent_.clear();
  hasReadJournal_ = true;
  if (const auto cleared = journal_.Clear(); !cleared)
    logger::Warning("clear the traffic journal: {}", cleared.error().Text);
}

// A batch that can't be read stays where it is.
void UnchargedTraffic::readJournal() {
  if (std::exchange(hasReadJournal_, true)) return;
  const auto ids = journal_.List();
  if (!ids) return logger::Warning("traffic journal: {}", ids.error().Text);
  for (const std::string& id : *ids) {
    const auto batch = journal_.Read<StoredBatch>(id);
    if (!batch) logger::Warning("{}", batch.error().Text);
    else sent_.push_back({id, fromStored(*batch)});
    hasFiles_ = true;
  }
}

}  // namespace changes
