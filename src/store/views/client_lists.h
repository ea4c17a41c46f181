// Lists of clients: all of them at once, or one page that the database searches, filters and sorts.
#pragma once

#include "base/json/fields.h"
#include "base/time/time.h"
#include "db/database.h"
#include "model/clients/payload.h"
#include "model/clients/service.h"
#include "model/traffic/client.h"

namespace store {

// A client with how he is served, which the lists leave to who asks host::Hindrances.
struct ListedClient : ClientWithAttachments {
  bool IsServed = true;
  std::vector<Hindrance> Hindrances;

  static std::span<const Field> Fields();
};

// Returns all clients, ordered by id, with their inbound ids and traffic rows.
Result<std::vector<ListedClient>> ListClients(db::Handle& handle, UnixMs now);

// The parameters of a request for a page, which Fields() explains. "" or 0 disables a filter.
struct ClientPageParams {
  std::int64_t Page = 0;
  std::int64_t PageSize = 0;
  std::string Search;
  std::string Words;
  std::string Keys;
  std::string Filter;
  std::string Protocol;
  std::string Inbound;
  std::string OnlyInbound;
  std::string Sort;
  std::string Order;
  UnixMs ExpiryFrom = 0;
  UnixMs ExpiryTo = 0;
  std::int64_t UsageFrom = 0;
  std::int64_t UsageTo = 0;
  std::string AutoRenew;
  std::string HasTgID;
  std::string HasComment;
  std::string Group;
  bool Bare = false;  // without the summary, which costs as much as a search

  static std::span<const Field> Fields();
};

// A client on a page. Fields() leaves out his credentials.
struct ClientSlim : ListedClient {
  static std::span<const Field> Fields();
};

// Counts of all clients by state, regardless of search and filters. Each list holds the first 200 emails.
struct ClientsSummary {
  std::int64_t Total = 0;
  std::int64_t Active = 0;
  std::int64_t OnlineCount = 0;
  std::int64_t DepletedCount = 0;
  std::int64_t ExpiringCount = 0;
  std::int64_t DeactiveCount = 0;
  std::int64_t NoServerCount = 0;
  std::vector<std::string> Online;
  std::vector<std::string> Depleted;
  std::vector<std::string> Expiring;
  std::vector<std::string> Deactive;
  std::vector<std::string> NoServer;

  static std::span<const Field> Fields();
};

struct ClientPageResponse {
  std::vector<ClientSlim> Items;
  std::int64_t Total = 0;
  std::int64_t Filtered = 0;  // how many match the search and the filters
  std::int64_t Page = 0;
  std::int64_t PageSize = 0;
  std::optional<ClientsSummary> Summary;
  std::vector<std::string> Groups;

  static std::span<const Field> Fields();
};

// What determines the state of a client besides its rows.
struct StateCriteria {
  UnixMs Now = 0;
  std::int64_t ExpireDiff = 0;  // a client is expiring when fewer days than this remain
  std::int64_t TrafficDiff = 0;  // a client is expiring when fewer GB than this remain
  std::vector<std::string> Online;
  std::vector<std::int64_t> Unserving;  // see host::Hindrances
};

// Returns a page, the summary unless it is unwanted, and the names of all groups from one consistent
// snapshot.
Result<ClientPageResponse> ListPaged(db::Database& database, const ClientPageParams& params,
                                     const StateCriteria& criteria);

}  // namespace store
