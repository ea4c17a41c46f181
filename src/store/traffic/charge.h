// Adds traffic to the counters of inbounds, clients and outbounds, with one statement for any number of them.
// Counters stop at db::LargestCounter.
#pragma once

#include <unordered_map>

#include "model/traffic/moved.h"
#include "store/writer.h"

namespace store {

// Bytes to add, summed by name. A name is a tag or an email.
class TrafficSums {
 public:
  // Negative values count as 0.
  void Add(const std::string& name, std::int64_t up, std::int64_t down);

  const std::unordered_map<std::string, MovedBytes>& ByName() const { return sums_; }

 private:
  std::unordered_map<std::string, MovedBytes> sums_;
};

enum class CountedBy {
  Server,  // one of the panel's own
  Core,  // its counters of relays are ignored: they include the panel's checks, and the server counts too
};

// Skips tags that no inbound of this panel has.
Result<void> AddInboundTraffic(Write& write, const TrafficSums& byTag, CountedBy counter);

// Adds the bytes to the clients' rows, and raises the last-online time of those who moved any. Skips emails
// without a traffic row.
Result<void> AddClientTraffic(Write& write, const TrafficSums& byEmail);

// Creates the row of a new tag, even for 0 bytes.
Result<void> AddOutboundTraffic(Write& write, const TrafficSums& byTag);

using NamesById = std::unordered_map<std::int64_t, std::string>;

// Returns the emails of those traffic rows that exist, by row id.
Result<NamesById> EmailsOfTrafficRows(db::Handle& handle, const std::vector<std::int64_t>& ids);

// Returns the emails that have a traffic row, by row id.
Result<NamesById> TrafficRowsOfEmails(db::Handle& handle, const std::vector<std::string>& emails);

// Returns the present tags of those inbounds that exist, by inbound id.
Result<NamesById> TagsOfInbounds(db::Handle& handle, const std::vector<std::int64_t>& ids);

// Sums up what was counted for rows, by the names that they have today. Records without an id are summed by
// their own name, and those of rows that are gone are left out.
//
//   SumsOfRows(handle, EmailsOfTrafficRows, clients, &ClientTraffic::TrafficID, &ClientTraffic::Email)
template <class Record>
Result<TrafficSums> SumsOfRows(db::Handle& handle,
                               Result<NamesById> (*namesOf)(db::Handle&, const std::vector<std::int64_t>&),
                               const std::vector<Record>& records, std::int64_t Record::*id,
                               std::string Record::*name) {
  std::vector<std::int64_t> ids;
  for (const Record& record : records)
    if (record.*id) ids.push_back(record.*id);
  const NamesById today = TRY(namesOf(handle, ids));
  TrafficSums sums;
  for (const Record& record : records) {
    const auto row = today.find(record.*id);
    if (!(record.*id)) sums.Add(record.*name, record.Up, record.Down);
    else if (row != today.end()) sums.Add(row->second, record.Up, record.Down);
  }
  return sums;
}

}  // namespace store
