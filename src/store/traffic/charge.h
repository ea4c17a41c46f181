// Adds traffic to the counters of inbounds, clients and outbounds, with one statement for any number of them.
// Counters stop at db::LargestCounter.
#pragma once

#include <unordered_map>

#include "store/writer.h"

namespace store {

// Bytes to add, summed by name. A name is a tag or an email.
class TrafficSums {
 public:
  struct Bytes {
    std::int64_t Up = 0;
    std::int64_t Down = 0;
  };

  // Negative values count as 0.
  void Add(const std::string& name, std::int64_t up, std::int64_t down);

  const std::unordered_map<std::string, Bytes>& ByName() const { return sums_; }

 private:
  std::unordered_map<std::string, Bytes> sums_;
};

enum class CountedBy {
  Server,  // one of the panel's own
  Core,  // its counters of relays are ignored: they include the panel's checks, and the server counts too
};

// Skips tags that no inbound of this panel has.
Result<void> AddInboundTraffic(Write& write, const TrafficSums& byTag, CountedBy counter);

// Also raises the last-online time of the clients that moved bytes. Skips emails without a traffic row.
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

// Returns the tags that an inbound of this panel has, by inbound id.
Result<NamesById> InboundsWithTags(db::Handle& handle, const std::vector<std::string>& tags);

}  // namespace store
