#include "changes/traffic/uncharged.h"

#include "base/logging/logger.h"
#include "base/process/environment.h"
#include "base/random.h"
#include "model/protocols.h"
#include "store/traffic/receipts.h"

namespace changes {
namespace {

constexpr std::size_t mostSent = 8;  // while a full disk fails each write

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
constexpr const char* atServer = "server";  // an inbound, as one of the panel's own servers has counted

struct StoredBatch {
  std::string ID;
  std::vector<Moved> Traffic;
  std::vector<servers::ClientTrafficDelta> Deltas;  // only from earlier versions

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&StoredBatch::ID>("id"), Nested<&StoredBatch::Traffic>("traffic"),
                                       Nested<&StoredBatch::Deltas>("deltas").OmitEmpty()};
    return fields;
  }
};

const char* whoseOf(const core::Traffic& tag) {
  if (tag.IsFromServer) return atServer;
  return tag.IsInbound ? byInbound : byOutbound;
}

StoredBatch toStore(const std::string& id, const core::CoreTraffic& traffic) {
  StoredBatch batch{.ID = id};
  for (const core::Traffic& tag : traffic.Tags)
    batch.Traffic.push_back({whoseOf(tag), tag.InboundID, tag.Tag, tag.Up, tag.Down});
  for (const ClientTraffic& one : traffic.Clients)
    batch.Traffic.push_back({byClient, one.TrafficID, one.Email, one.Up, one.Down});
  return batch;
}

core::CoreTraffic fromStored(const StoredBatch& batch) {
  core::CoreTraffic traffic = TrafficOf(batch.Deltas);
  for (const Moved& moved : batch.Traffic)
    if (moved.Who == byClient)
      traffic.Clients.push_back(
          {.Email = moved.Name, .Up = moved.Up, .Down = moved.Down, .TrafficID = moved.Row});
    else
      traffic.Tags.push_back({.IsInbound = moved.Who == byInbound || moved.Who == atServer,
                              .IsOutbound = moved.Who == byOutbound,
                              .Tag = moved.Name,
                              .Up = moved.Up,
                              .Down = moved.Down,
                              .InboundID = moved.Row,
                              .IsFromServer = moved.Who == atServer});
  return traffic;
}

bool hasBytes(const core::CoreTraffic& traffic) {
  return std::ranges::any_of(traffic.Tags, HasMoved) || std::ranges::any_of(traffic.Clients, HasMoved);
}

// Adds up records with the same keys, so that traffic which can't be charged doesn't fill the memory.
template <class Record>
void addTo(std::vector<Record>& sums, std::vector<Record> more, const auto&... keys) {
  if (sums.empty()) return sums.swap(more);
  const auto keysOf = [&](const Record& record) { return std::tie(record.*keys...); };
  std::ranges::move(more, std::back_inserter(sums));
  std::ranges::sort(sums, [&](const Record& a, const Record& b) { return keysOf(a) < keysOf(b); });
  std::vector<Record> merged;
  for (Record& record : sums) {
    if (merged.empty() || keysOf(merged.back()) != keysOf(record)) merged.push_back(std::move(record));
    else AddMoved(merged.back(), record);
  }
  sums = std::move(merged);
}

}  // namespace

core::CoreTraffic TrafficOf(const std::vector<servers::ClientTrafficDelta>& deltas) {
  core::CoreTraffic traffic;
  for (const servers::ClientTrafficDelta& delta : deltas) {
    if (!delta.Email.empty())
      traffic.Clients.push_back(
          {.Email = delta.Email, .Up = delta.Up, .Down = delta.Down, .TrafficID = delta.TrafficID});
    if (!delta.InboundTag.empty())
      traffic.Tags.push_back({.IsInbound = true,
                              .Tag = delta.InboundTag,
                              .Up = delta.Up,
                              .Down = delta.Down,
                              .InboundID = delta.InboundID,
                              .IsFromServer = true});
  }
  return traffic;
}

// Traffic is in the next batch until a write that charges it is about to commit. From then on that batch is
// sent, until a commit is known to have succeeded: whether the database has it tells its receipt. A batch on
// disk is a copy. Its file goes once the database would survive a power cut, and then its receipt.

UnchargedTraffic::UnchargedTraffic(core::TrafficCounters& counters, const Environment& environment,
                                   KeepDatabase keepDatabase)
    : counters_(counters),
      keepDatabase_(std::move(keepDatabase)),
      journal_(environment.GetDBFolderPath() + "/core-traffic-journal"),
      next_{NewUuid()} {}

void UnchargedTraffic::Add(core::CoreTraffic traffic) {
  const LockGuard lock(mutex_);
  add(std::move(traffic));
}

void UnchargedTraffic::add(core::CoreTraffic traffic) {
  addTo(next_.Traffic.Tags, std::move(traffic.Tags), &core::Traffic::IsFromServer, &core::Traffic::IsInbound,
        &core::Traffic::InboundID, &core::Traffic::Tag);
  addTo(next_.Traffic.Clients, std::move(traffic.Clients), &ClientTraffic::TrafficID, &ClientTraffic::Email);
}

bool UnchargedTraffic::IsEmpty() {
  const LockGuard lock(mutex_);
  add(counters_.Collect());
  return hasReadJournal_ && sent_.empty() && next_.Traffic.Empty();
}

Result<void> UnchargedTraffic::ChargeAll(store::Write& write, const Charging& charge) {
  const LockGuard lock(mutex_);
  readJournal();
  add(counters_.Collect());
  // A client may have connected for the first time, without any bytes. That needs no receipt, as nothing is
  // to cost a write on an idle panel.
  const auto chargeOnce = [&](const Batch& batch) -> Result<void> {
    if (!hasBytes(batch.Traffic) || TRY(store::AddReceipt(write, batch.ID))) return charge(batch.Traffic);
    return {};
  };
  const std::size_t forgotten = hasBytes(next_.Traffic) ? charged_.size() : 0;
  for (std::size_t i = 0; i < forgotten; ++i) TRY(store::DeleteReceipt(write, charged_[i]));
  for (const Batch& batch : sent_) TRY(chargeOnce(batch));
  if (sent_.size() < mostSent) {
    TRY(chargeOnce(next_));
    sent_.push_back(std::exchange(next_, {NewUuid()}));
  }
  write.OnCommit([this, &write, forgotten] { settle(write, forgotten); });
  return {};
}

// The write has committed, and with it the deletion of the first receipts of `charged_`.
void UnchargedTraffic::settle(store::Write& write, std::size_t forgotten) {
  const LockGuard lock(mutex_);
  charged_.erase(charged_.begin(), charged_.begin() + static_cast<std::ptrdiff_t>(forgotten));
  std::vector<std::string> ids;
  for (const Batch& batch : std::exchange(sent_, {}))
    if (hasBytes(batch.Traffic)) ids.push_back(batch.ID);
  if (std::exchange(hasFiles_, false)) {
    write.AfterCommit([this, ids = std::move(ids)] { removeFiles(ids); });
  } else {
    std::ranges::move(ids, std::back_inserter(charged_));
  }
  journal_.KeepRoom();
}

// If the database may still lose the charge, the files stay for the next panel, which finds the receipts.
void UnchargedTraffic::removeFiles(const std::vector<std::string>& ids) {
  if (logger::WarnIfFailed(keepDatabase_(), "charged traffic stays in its files")) return;
  const LockGuard lock(mutex_);
  for (const std::string& id : ids)
    if (const auto removed = journal_.Remove(id)) charged_.push_back(id);
    else logger::Warning("traffic journal: {}", removed.error().Text);
}

Result<void> UnchargedTraffic::Keep() {
  const LockGuard lock(mutex_);
  readJournal();
  add(counters_.Collect());
  const auto keep = [this](const Batch& batch) REQUIRES(mutex_) -> Result<void> {
    if (!hasBytes(batch.Traffic)) return {};
    hasFiles_ = true;
    return journal_.Store(toStore(batch.ID, batch.Traffic));
  };
  for (const Batch& batch : sent_) TRY(keep(batch));
  return keep(next_);
}

void UnchargedTraffic::Forget() {
  const LockGuard lock(mutex_);
  readJournal();
  counters_.DropUntilRestart();
  next_.Traffic = {};
  sent_.clear();
  logger::WarnIfFailed(journal_.Clear(), "clear the traffic journal");
}

// A batch that can't be read stays where it is.
void UnchargedTraffic::readJournal() {
  if (std::exchange(hasReadJournal_, true)) return;
  // Earlier versions had a journal for each protocol with servers of the panel's own.
  for (const std::string& protocol : ProtocolsWhere([](const auto& one) { return !one.OwnServer.empty(); }))
    journal_.TakeOver(protocol + "-traffic-journal");
  const auto ids = journal_.List();
  if (logger::WarnIfFailed(ids, "traffic journal")) return;
  for (const std::string& id : *ids) {
    const auto batch = journal_.Read<StoredBatch>(id);
    if (!batch) logger::Warning("{}", batch.error().Text);
    else sent_.push_back({id, fromStored(*batch)});
    hasFiles_ = true;
  }
}

}  // namespace changes
