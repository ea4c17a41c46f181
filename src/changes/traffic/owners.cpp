/*
 * Charges what the core has counted to whoever owns each name today. Resolve sorts the traffic by
 * inbound tags and client emails and runs one Resolver over each, which turns a name into the row
 * id remembered from earlier charges and that id into its present name. The ids in inbounds_ and
 * clients_ outlive a charge, while today's names are read afresh. Renames noted between charges
 * are turned into ids first, since the Resolver can follow an owner only by id.
 */
#include "changes/traffic/owners.h"

namespace changes {
namespace {

// How to find the rows that names belong to.
struct Table {
  Result<store::NamesById> (*NamesOf)(db::Handle&, const std::vector<std::int64_t>& ids);
  Result<store::NamesById> (*RowsNamed)(db::Handle&, const std::vector<std::string>& names);
};
constexpr Table inboundTable{store::TagsOfInbounds, store::InboundsWithTags};
constexpr Table clientTable{store::EmailsOfTrafficRows, store::TrafficRowsOfEmails};

struct Use {
  // Refers to the name inside the core's figures, which must outlive this.
  const std::string& Name;
  std::int64_t Up;
  std::int64_t Down;
};

// What was counted under one kind of names.
struct Counted {
  std::vector<Use> Present;
  std::vector<const core::FormerTraffic*> Former;
  const std::vector<std::string>& HandedOver;
};

class Resolver {
 public:
  using Rows = std::unordered_map<std::string, std::int64_t>;

  Resolver(const Table& table, Rows& rows, store::TrafficSums& sums)
      : table_(table), rows_(rows), sums_(sums) {}

  Result<void> Run(db::Handle& handle, const Counted& counted) {
    std::vector<std::int64_t> ids;
    const auto addRow = [&](const std::string& name) {
      if (const auto row = rows_.find(name); row != rows_.end()) ids.push_back(row->second);
    };
    for (const Use& use : counted.Present) addRow(use.Name);
    for (const core::FormerTraffic* use : counted.Former) addRow(use->Name);
    today_ = TRY(table_.NamesOf(handle, ids));

    // This must come before the names are erased, as it needs the earlier holder's id. If row 5
    // was "a" and is now "b", while row 9 has become "a", these bytes go to "b".
    for (const core::FormerTraffic* use : counted.Former)
      if (use->HasSuccessor) sums_.Add(ownersNameToday(use->Name).value_or(""), use->Up, use->Down);
    // From here on the name no longer leads to its former holder, so that meetOwners can't leave
    // it with him.
    for (const std::string& name : counted.HandedOver) rows_.erase(name);
    for (const core::FormerTraffic* use : counted.Former)
      if (!use->HasSuccessor) sums_.Add(ownersNameToday(use->Name).value_or(use->Name), use->Up, use->Down);
    TRY(meetOwners(handle, counted.Present));
    for (const Use& use : counted.Present) sums_.Add(ownerOf(use.Name), use.Up, use.Down);
    return {};
  }

 private:
  // Returns "" if the one who had the name is gone, and nullopt if nobody is known to have had it.
  std::optional<std::string> ownersNameToday(const std::string& name) const {
    const auto row = rows_.find(name);
    if (row == rows_.end()) return std::nullopt;
    const auto today = today_.find(row->second);
    return today == today_.end() ? "" : today->second;
  }

  // Remembers who has the names that are new, or no longer with the one who had them at the last charge.
  Result<void> meetOwners(db::Handle& handle, const std::vector<Use>& present) {
    std::vector<std::string> moved;
    // This also picks names whose remembered owner was renamed. If no row bears the old name now,
    // the lookup finds nothing and the remembered id stays, so ownerOf still leads to the new
    // name.
    for (const Use& use : present)
      if (ownersNameToday(use.Name).value_or("") != use.Name) moved.push_back(use.Name);
    if (moved.empty()) return {};
    for (const auto& [id, name] : TRY(table_.RowsNamed(handle, moved))) {
      rows_[name] = id;
      today_[id] = name;
    }
    return {};
  }

  // A renamed owner is counted under his old name until the core has been told.
  std::string ownerOf(const std::string& name) const {
    const std::string owner = ownersNameToday(name).value_or("");
    return owner.empty() ? name : owner;
  }

  const Table& table_;
  Rows& rows_;
  store::TrafficSums& sums_;
  store::NamesById today_;
};

}  // namespace

Result<Owners::Sums> Owners::Resolve(db::Handle& handle, const core::CoreTraffic& counted) {
  Counted tags{.HandedOver = counted.TagsHandedOver};
  for (const core::Traffic& traffic : counted.Tags)
    if (traffic.IsInbound) tags.Present.push_back({traffic.Tag, traffic.Up, traffic.Down});
  Counted emails{.HandedOver = counted.EmailsHandedOver};
  for (const ClientTraffic& client : counted.Clients)
    emails.Present.push_back({client.Email, client.Up, client.Down});
  for (const core::FormerTraffic& former : counted.Former)
    (former.Named == core::Named::Client ? emails : tags).Former.push_back(&former);

  // Has to precede the clients' Resolver, which reads the ids that this puts into clients_.
  TRY(learnRenamed(handle));
  Sums sums;
  TRY(Resolver(inboundTable, inbounds_, sums.Inbounds).Run(handle, tags));
  TRY(Resolver(clientTable, clients_, sums.Clients).Run(handle, emails));
  return sums;
}

void Owners::NoteRename(const std::string& from, const std::string& to) {
  // Keeps chains flat: after a to b and b to c, both a and b lead to c, so one lookup of today's
  // email is enough.
  for (auto& [earlier, today] : renamed_)
    if (today == from) today = to;
  renamed_[from] = to;
}

Result<void> Owners::learnRenamed(db::Handle& handle) {
  if (renamed_.empty()) return {};
  std::vector<std::string> emails;
  for (const auto& [earlier, today] : renamed_) emails.push_back(today);
  const store::NamesById rows = TRY(store::TrafficRowsOfEmails(handle, emails));
  for (const auto& [earlier, today] : renamed_)
    for (const auto& [id, email] : rows)
      if (email == today) clients_[earlier] = id;
  // Reached only when the rows could be read; after a failure the renames stay for the next
  // charge.
  renamed_.clear();
  return {};
}

void Owners::Forget() {
  renamed_.clear();
  inbounds_.clear();
  clients_.clear();
}

}  // namespace changes
