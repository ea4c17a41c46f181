/*
 * Builds lists of clients with their inbounds and traffic. A page starts from a ClientQuery, which
 * turns the request into SQL conditions with bound values and an order; findPage runs it for ids
 * only, and loadItems reads the records of these ids and restores their order. The summary takes
 * the state expression from the same object but none of its conditions. The SQL fragments share
 * the aliases c for clients, ct for client_traffics and g for what masters told, so a fragment
 * works only in a statement that has those it names. The full list joins its parts in memory
 * instead.
 */
#include "store/views/client_lists.h"

#include <map>

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "store/clients/groups.h"
#include "store/traffic/limits.h"
#include "store/traffic/masters.h"
#include "store/traffic/rows.h"
#include "store/views/client_search.h"
#include "store/views/link_search.h"
#include "store/views/service.h"
#include "store/views/text_search.h"

namespace store {
namespace {

// Used when the request gives no size or one below 1.
constexpr std::int64_t usualPageSize = 25;
constexpr std::int64_t largestPageSize = 200;
constexpr std::int64_t mostNamed = 200;

using Columns = std::vector<std::string>;

const Columns shownColumns = {"c.email", "c.comment", "c.group_name"};
// The id as text, so that it can be searched like the other keys. A client without one gives '',
// in which no text is found.
constexpr const char* tgId = "(CASE WHEN c.tg_id <> 0 THEN CAST(c.tg_id AS TEXT) ELSE '' END)";
const Columns keyColumns = {"c.sub_id", "c.uuid",          "c.password", "c.auth",
                            "c.secret", "c.wg_public_key", tgId};

template <class T>
Result<std::vector<T>> column(db::Handle& handle, const Sql& sql) {
  std::vector<T> values;
  TRY(handle.Run(sql.Text, sql.Values,
                 [&](const db::Row& row) { db::ReadColumn(row, 0, values.emplace_back()); }));
  return values;
}

// Parsing the parameters ------------------------------------------------------------------------------------

std::vector<std::string> lowered(const std::string& text) {
  std::vector<std::string> names = CommaList(text);
  for (std::string& name : names) name = LowerUnicode(name);
  return names;
}

// Drops whatever is not a positive integer, so "3,x,-1,7" gives 3 and 7. If nothing remains, the
// callers leave the filter out.
std::vector<std::int64_t> numbers(const std::string& text) {
  std::vector<std::int64_t> numbers;
  for (const std::string& part : CommaList(text))
    if (const auto number = ParseInteger(part); number && *number > 0) numbers.push_back(*number);
  return numbers;
}

// The query over clients and their traffic ------------------------------------------------------------------

enum class State { Active, Depleted, Expiring, Deactive, NoServer };

// Collects the conditions and the order of one request as SQL. On() has to create it, because it
// chooses used_ and told_ together; Apply() then has to run before Select(), or the selection is
// unfiltered. StateOf() does not depend on the conditions and can be called at any time.
class ClientQuery {
 public:
  static Result<ClientQuery> On(db::Handle& handle, const StateCriteria& criteria);

  // "SELECT c.id FROM clients AS c ... WHERE ..." with the conditions of the request.
  Sql Select() const;

  void Apply(const ClientPageParams& params);
  bool IsFiltered() const { return !where_.Text.empty(); }
  Sql Order(const ClientPageParams& params) const;

  // The state of the row `c` of clients.
  Sql StateOf() const;

 private:
  ClientQuery(db::Handle& handle, const StateCriteria& criteria) : handle_(handle), criteria_(criteria) {}

  void where(const Sql& condition);
  template <class... Args>
  void where(const std::string& condition, const Args&... args) {
    where(Sql().Add(condition, args...));
  }
  // One of the columns contains the text; those with words also with letters like its own.
  void whereText(const std::string& wanted, const Columns& words, const Columns& keys);
  void whereState(const std::vector<std::string>& states);
  // A condition: he has a quota, of which less than this is left.
  Sql hasLeftLess(std::int64_t bytes) const;
  // A condition: no other inbound than these serves him. Those that are switched off serve nobody.
  Sql hasNoServerBut(const std::vector<std::int64_t>& inbounds) const;
  void whereFlag(const std::string& wish, const char* yes, const char* no, const std::string& condition);

  // Both references are kept, so the handle and the criteria must outlive the query.
  db::Handle& handle_;
  const StateCriteria& criteria_;
  // An SQL expression for the bytes a client has used. It names ct, and also g when told_ is not
  // empty.
  std::string used_;
  Sql told_;  // joins client_traffics AS ct with what masters have told, which used_ needs
  // The conditions joined by AND, without the word WHERE. Empty means that nothing is filtered.
  Sql where_;
};

Result<ClientQuery> ClientQuery::On(db::Handle& handle, const StateCriteria& criteria) {
  ClientQuery query(handle, criteria);
  const UnixMs oldest = criteria.Now - GlobalTrafficLifetime;
  // Looks for a single report that is recent enough. Without one, the join and the comparison with
  // masters are spared in each later statement.
  const auto told =
      TRY(handle.Query<int>("SELECT 1 FROM client_global_traffics WHERE updated_at >= ? LIMIT 1", oldest));
  query.used_ = fmt::format("COALESCE({}, 0)", db::WideSumExpr(handle, "ct.up", "ct.down"));
  if (told.empty()) return query;
  // Takes the highest report for each direction, then the greater of that and the client's own
  // counter. Own counters of up 10 and down 5 against reports of up 7 and down 9 count as 10 + 9 =
  // 19. Grouping by email keeps the join from multiplying rows, and the left join keeps clients
  // nobody reported.
  query.told_.Add(
      " LEFT JOIN (SELECT email, MAX(up) AS up, MAX(down) AS down FROM client_global_traffics "
      "WHERE updated_at >= ? GROUP BY email) AS g ON g.email = ct.email",
      oldest);
  query.used_ = db::WideSumExpr(handle, db::GreatestExpr(handle, "COALESCE(g.up, 0)", "COALESCE(ct.up, 0)"),
                                db::GreatestExpr(handle, "COALESCE(g.down, 0)", "COALESCE(ct.down, 0)"));
  return query;
}

// The first branch that holds decides, so each client has exactly one state: depleted goes before
// deactive, then no server, then expiring, and active is what remains. A disabled client counts as
// depleted if his traffic row shows that a limit ended him, otherwise as deactive.
Sql ClientQuery::StateOf() const {
  // In milliseconds. The days are capped before the multiplication, so that the product cannot
  // exceed db::LargestCounter. A setting of 3 gives 259,200,000 ms after Now.
  constexpr std::int64_t day = 86'400'000;
  // The setting has no upper bound.
  const UnixMs soon = criteria_.Now + std::min(criteria_.ExpireDiff, db::LargestCounter / day) * day;
  // Values are bound in the order of their placeholders, so the pieces must be added in the order
  // of the text. Less than 1 byte left means that the quota is used up. The shift turns GB into
  // bytes: 5 becomes 5,368,709,120. An expiry time of 0 or below never counts as expired or
  // expiring.
  return Sql()
      .Add("CASE WHEN (c.expiry_time > 0 AND c.expiry_time <= ?) OR ", criteria_.Now)
      .Add(hasLeftLess(1))
      .Add(fmt::format(" OR (NOT c.enable AND c.email IN (SELECT email FROM client_traffics WHERE {})) "
                       "THEN {} WHEN NOT c.enable THEN {} WHEN ",
                       EndedByLimits, int(State::Depleted), int(State::Deactive)))
      .Add(hasNoServerBut(criteria_.Unserving))
      .Add(fmt::format(" THEN {} WHEN (c.expiry_time > 0 AND c.expiry_time < ?) OR ", int(State::NoServer)),
           soon)
      .Add(hasLeftLess(criteria_.TrafficDiff << 30))
      .Add(fmt::format(" THEN {} ELSE {} END", int(State::Expiring), int(State::Active)));
}

// Lists those who have little left. To look up the traffic of each client would take longer than all else.
Sql ClientQuery::hasLeftLess(std::int64_t bytes) const {
  // The join goes before WHERE because used_ may name g, which also puts its bound time before the
  // bytes. A total of 0 is no quota, and a client without a traffic row is not listed. With a
  // total of 10 and 10 used, 0 < 1 holds and he has run out.
  return Sql()
      .Add("c.email IN (SELECT ct.email FROM client_traffics AS ct")
      .Add(told_)
      .Add(fmt::format(" WHERE ct.total > 0 AND ct.total - {} < ?)", used_), bytes);
}

Sql ClientQuery::Select() const {
  Sql sql;
  // Joined even without filters, since sorting may need ct or used_. The left join keeps clients
  // who have no traffic row.
  sql.Add("SELECT c.id FROM clients AS c LEFT JOIN client_traffics AS ct ON ct.email = c.email").Add(told_);
  if (IsFiltered()) sql.Add(" WHERE ").Add(where_);
  return sql;
}

// Conditions are joined by AND as they are, so one that contains OR at its top level must bring
// its own parentheses.
void ClientQuery::where(const Sql& condition) {
  if (IsFiltered()) where_.Add(" AND ");
  where_.Add(condition);
}

void ClientQuery::Apply(const ClientPageParams& params) {
  // Search looks in fewer shown columns than Words: the group name is not among them. It also
  // looks in the keys, which Words does not.
  whereText(params.Search, {"c.email", "c.comment"}, keyColumns);
  whereText(params.Words, shownColumns, {});
  whereText(params.Keys, {}, keyColumns);
  if (const auto protocols = lowered(params.Protocol); !protocols.empty())
    where(
        "EXISTS (SELECT 1 FROM client_inbounds AS ci JOIN inbounds AS i ON i.id = ci.inbound_id "
        "WHERE ci.client_id = c.id AND " +
            db::In(handle_, "LOWER(i.protocol)") + ")",
        db::List(protocols));
  // Holds for a client attached to at least one of the inbounds, whether these are enabled or not.
  const auto whereOnOneOf = [&](const std::vector<std::int64_t>& ids) {
    where("EXISTS (SELECT 1 FROM client_inbounds AS ci WHERE ci.client_id = c.id AND " +
              db::InNumbers(handle_, "ci.inbound_id") + ")",
          db::List(ids));
  };
  if (const auto ids = numbers(params.Inbound); !ids.empty()) whereOnOneOf(ids);
  if (const auto ids = numbers(params.OnlyInbound); !ids.empty()) {
    // Needed beside the next condition, which also holds for a client who is attached to nothing.
    whereOnOneOf(ids);
    where(hasNoServerBut(ids));
  }
  if (const auto states = lowered(params.Filter); !states.empty()) whereState(states);
  // An expiry time of 0 would pass an upper bound given alone, so clients without a fixed expiry
  // are excluded first.
  if (params.ExpiryFrom > 0 || params.ExpiryTo > 0) where("c.expiry_time > 0");
  if (params.ExpiryFrom > 0) where("c.expiry_time >= ?", params.ExpiryFrom);
  if (params.ExpiryTo > 0) where("c.expiry_time <= ?", params.ExpiryTo);
  // Compares the same expression that the state and the sorting use, so reports of masters count
  // here too.
  if (params.UsageFrom > 0) where(used_ + " >= ?", params.UsageFrom);
  if (params.UsageTo > 0) where(used_ + " <= ?", params.UsageTo);
  whereFlag(params.AutoRenew, "on", "off", HasRenewalsLeft("c.", "ct."));
  whereFlag(params.HasTgID, "yes", "no", "c.tg_id <> 0");
  whereFlag(params.HasComment, "yes", "no", "TRIM(c.comment) <> ''");
  // The name of a group may have commas, or be that of another in other letters.
  if (CheckGroup(handle_, params.Group)) {
    where("TRIM(c.group_name) = ?", Trim(params.Group));
  } else if (const auto groups = CommaList(params.Group); !groups.empty()) {
    // A client passes if his whole group name equals one of the listed names, ignoring case. The
    // first name opens the parenthesis and later ones add OR, which keeps the alternatives
    // together among the other conditions.
    Sql any;
    for (const std::string& group : groups) {
      const db::IgnoringCase name(handle_, group, db::IgnoringCase::Whole);
      any.Add(any.Text.empty() ? "(" : " OR ").Add(name.In("TRIM(c.group_name)"), name.Pattern);
    }
    where(any.Add(")"));
  }
}

// Looks for an attached inbound that is enabled and not in the list; the condition holds if there
// is none and HasOtherServers finds nothing either. A client on 3 and 7 passes for the list {3} if
// 7 is switched off, and fails if it is on.
Sql ClientQuery::hasNoServerBut(const std::vector<std::int64_t>& inbounds) const {
  Sql sql;
  sql.Add(
      "(NOT EXISTS (SELECT 1 FROM client_inbounds AS ci WHERE ci.client_id = c.id "
      "AND ci.inbound_id NOT IN (SELECT id FROM inbounds WHERE NOT enable)");
  // With an empty list this part is left out, and any enabled inbound then counts as a server.
  if (!inbounds.empty()) sql.Add(" AND NOT " + db::InNumbers(handle_, "ci.inbound_id"), db::List(inbounds));
  return sql.Add(") AND NOT ").Add(HasOtherServers(criteria_.Now)).Add(")");
}

void ClientQuery::whereFlag(const std::string& wish, const char* yes, const char* no,
                            const std::string& condition) {
  // Any other value, the empty one included, adds no condition.
  const std::string wanted = LowerUnicode(Trim(wish));
  if (wanted == yes) where(condition);
  // NOT binds more tightly than AND and OR but less than a comparison. "c.tg_id <> 0" can
  // therefore stand bare, while a condition made of several parts needs parentheses.
  if (wanted == no) where("NOT " + condition);
}

// Expects at least one state, since the parentheses would otherwise stay empty. Several states are
// alternatives.
void ClientQuery::whereState(const std::vector<std::string>& states) {
  static const std::map<std::string, State> known{{"active", State::Active},
                                                  {"depleted", State::Depleted},
                                                  {"expiring", State::Expiring},
                                                  {"deactive", State::Deactive},
                                                  {"noserver", State::NoServer}};
  Sql any;
  std::vector<std::int64_t> wanted;
  for (const std::string& state : states) {
    if (const auto found = known.find(state); found != known.end()) wanted.push_back(int(found->second));
    else if (state != "online") return;  // an unknown state disables the filter
  }
  // Being online is no value of State: such a client also has one of the states, so this is a
  // condition of its own. Disabled clients are left out, as in the summary's count.
  if (std::ranges::count(states, "online"))
    any.Add("c.id IN (SELECT id FROM clients WHERE enable AND " + db::In(handle_, "email") + ")",
            db::List(criteria_.Online));
  // The empty column name makes the list follow the CASE expression directly. "online,expiring"
  // thus becomes the online condition, OR, and the CASE compared with the number 2.
  if (!wanted.empty())
    any.Add(any.Text.empty() ? "" : " OR ").Add(StateOf()).Add(db::InNumbers(handle_, ""), db::List(wanted));
  where(Sql().Add("(").Add(any).Add(")"));
}

void ClientQuery::whereText(const std::string& wanted, const Columns& words, const Columns& keys) {
  const std::string text = AsMeant(wanted);
  if (text.empty()) return;
  // Either list of columns may be empty, so each later part checks whether something precedes it
  // before it adds OR.
  Sql any = ContainsWords(handle_, words, text);
  if (!keys.empty()) any.Add(any.Text.empty() ? "" : " OR ").Add(ContainsText(handle_, keys, text));
  // A pasted link also finds the client it belongs to, beside those whose columns contain its
  // text.
  if (IsLink(text)) any.Add(any.Text.empty() ? "" : " OR ").Add(IsLinkOf(handle_, text));
  where(Sql().Add("(").Add(any).Add(")"));
}

Sql ClientQuery::Order(const ClientPageParams& params) const {
  // Stands in for a missing quota or expiry, so those clients come last when ascending and first
  // when descending.
  constexpr const char* last = "4611686018427387903";  // after every real value
  const std::string direction = params.Order == "descend" ? " DESC" : " ASC";
  // Equal keys are ordered by ascending id in both directions. Without the id their order could
  // change between requests, and a client could appear on two pages or on none.
  const auto by = [&](const std::string& key) {
    return Sql().Add(" ORDER BY " + key + direction + ", c.id ASC");
  };
  // Here the id follows the direction, so that reversing it reverses the whole list, clients with
  // equal times included.
  const auto byTime = [&](const char* key) {
    return Sql().Add(" ORDER BY " + (key + direction) + ", c.id" + direction);
  };
  if (params.Sort == "email") return by("LOWER(c.email)");
  if (params.Sort == "enable") return by("c.enable");
  if (params.Sort == "traffic") return by(used_);
  if (params.Sort == "remaining")
    return by(fmt::format("CASE WHEN c.total_gb > 0 THEN c.total_gb - {} ELSE {} END", used_, last));
  if (params.Sort == "expiryTime")
    return by(fmt::format("CASE WHEN c.expiry_time > 0 THEN c.expiry_time ELSE {} END", last));
  if (params.Sort == "inboundIds")
    return by("(SELECT COUNT(*) FROM client_inbounds AS ci WHERE ci.client_id = c.id)");
  if (params.Sort == "createdAt") return byTime("c.created_at");
  if (params.Sort == "updatedAt") return byTime("c.updated_at");
  if (params.Sort == "lastOnline") return byTime("COALESCE(ct.last_online, 0)");
  // Words take precedence over Search when both are given. Without any text there is nothing to
  // rank, and "match" falls through to the order by id.
  const std::string text = AsMeant(params.Words.empty() ? params.Search : params.Words);
  if (params.Sort == "match" && !text.empty())
    return Sql().Add(" ORDER BY ").Add(BestMatchFirst(handle_, "c.email", text)).Add(", c.id DESC");
  return Sql().Add(" ORDER BY c.id ASC");
}

using TrafficsByEmail = std::unordered_map<std::string, ClientTraffic>;

// If an email comes twice, the later row replaces the earlier one.
TrafficsByEmail byEmail(std::vector<ClientTraffic> rows) {
  TrafficsByEmail traffics;
  for (ClientTraffic& row : rows) traffics[row.Email] = std::move(row);
  return traffics;
}

// Moves the row out of the map, so each email can be taken only once. InboundIds must be filled
// and sorted before, because the row's inbound is set to the first of them, or to 0 if there is
// none. Without a row, Traffic stays as it was.
void takeTraffic(ClientWithAttachments& client, TrafficsByEmail& traffics) {
  const auto row = traffics.find(client.Email);
  if (row == traffics.end() || client.Email.empty()) return;
  client.Traffic = std::move(row->second);
  client.Traffic->InboundId = client.InboundIds.empty() ? 0 : client.InboundIds.front();
}

// The parts of a page ---------------------------------------------------------------------------------------

Result<std::vector<ClientSlim>> loadItems(db::Handle& handle, const std::vector<std::int64_t>& ids,
                                          UnixMs now) {
  const std::string list = db::List(ids);
  // The queries below do not return rows in the order of the page, so the clients are gathered by
  // id first.
  std::unordered_map<std::int64_t, ClientSlim> byId;
  std::vector<std::string> emails;
  for (ClientRecord& client :
       TRY(db::Find<ClientRecord>(handle, "WHERE " + db::InNumbers(handle, "id"), list))) {
    // Has to copy the email before the record is moved away on the next line.
    emails.push_back(client.Email);
    // Assigns only the record part of the item; inbounds and traffic are filled in below.
    static_cast<ClientRecord&>(byId[client.Id]) = std::move(client);
  }
  for (const ClientInbound& link : TRY(db::Find<ClientInbound>(
           handle, "WHERE " + db::InNumbers(handle, "client_id") + " ORDER BY inbound_id", list)))
    byId[link.ClientId].InboundIds.push_back(link.InboundId);
  TrafficsByEmail traffics = byEmail(TRY(GetActiveClientTraffics(handle, emails, now)));

  std::vector<ClientSlim> items;
  // Walks the ids to restore the order of the page. Each item is moved out of the map, so an id
  // must not occur twice.
  for (const std::int64_t id : ids) takeTraffic(items.emplace_back(std::move(byId[id])), traffics);
  return items;
}

Result<ClientsSummary> summarise(db::Handle& handle, const ClientQuery& clients,
                                 const StateCriteria& criteria) {
  ClientsSummary summary{.Total = TRY(CountClients(handle))};
  // Column 1 holds the name and column 2 a number that is summed over the rows of a kind, so these
  // rows together must add up to the count of that kind. The count goes on beyond the list's
  // limit.
  const auto add = [](const db::Row& row, std::int64_t& count, std::vector<std::string>& emails) {
    count += row.Integer(2);
    if (std::ssize(emails) < mostNamed) emails.emplace_back(row.Text(1));
  };
  // Selects from all clients without the request's conditions. The state expression brings its own
  // subqueries, so no join with ct is needed.
  const Sql all = Sql()
                      .Add("SELECT c.id AS id, c.email AS name, ")
                      .Add(clients.StateOf())
                      .Add(" AS kind FROM clients AS c");
  TRY(handle.Run(db::FirstOfKinds(handle, all.Text, mostNamed), all.Values, [&](const db::Row& row) {
    switch (State(row.Integer(0))) {
      case State::Active: break;
      case State::Depleted: add(row, summary.DepletedCount, summary.Depleted); break;
      case State::Expiring: add(row, summary.ExpiringCount, summary.Expiring); break;
      case State::Deactive: add(row, summary.DeactiveCount, summary.Deactive); break;
      case State::NoServer: add(row, summary.NoServerCount, summary.NoServer); break;
    }
  }));
  // Each client has exactly one state, so the active ones are the remainder: of 10 clients with 2
  // depleted, 1 expiring and 3 deactive, 4 are active. This needs both queries to see the same
  // data.
  summary.Active = summary.Total - summary.DepletedCount - summary.ExpiringCount - summary.DeactiveCount -
                   summary.NoServerCount;
  if (criteria.Online.empty()) return summary;
  // The window count is taken before LIMIT applies, so with 350 online each of the 200 rows says
  // 350. Online clients are counted here in addition to their state.
  for (auto& [email, count] : TRY((handle.Query<std::string, std::int64_t>(
           "SELECT email, COUNT(*) OVER () FROM clients WHERE enable AND " + db::In(handle, "email") +
               " ORDER BY id LIMIT ?",
           db::List(criteria.Online), mostNamed)))) {
    summary.OnlineCount = count;
    summary.Online.push_back(std::move(email));
  }
  return summary;
}

// Returns the ids of the page's clients. With a filter, also sets page.Filtered.
Result<std::vector<std::int64_t>> findPage(db::Handle& handle, const ClientQuery& clients,
                                           const ClientPageParams& params, ClientPageResponse& page) {
  Sql sql = clients.Select().Add(clients.Order(params));
  // Divides rounding up to get the number of pages, and skips everything if the page lies beyond
  // the last. For 60 clients at 25 a page there are 3 pages: page 3 skips 50, page 4 skips 60 and
  // is empty. Comparing before multiplying keeps a huge page number from overflowing.
  const auto skipped = [&](std::int64_t count) {
    return page.Page - 1 < (count + page.PageSize - 1) / page.PageSize ? (page.Page - 1) * page.PageSize
                                                                       : count;
  };
  if (!clients.IsFiltered()) {
    sql.Add(" LIMIT ? OFFSET ?", page.PageSize, skipped(page.Total));
    return column<std::int64_t>(handle, sql);
  }
  // Fetching all matching ids is cheaper than a second search to count them.
  auto ids = TRY(column<std::int64_t>(handle, sql));
  page.Filtered = std::ssize(ids);
  // The number skipped is never above the count, so the iterator stays within the ids.
  ids.erase(ids.begin(), ids.begin() + skipped(page.Filtered));
  // Only shrinks: resizing a shorter last page would fill it up with ids of 0.
  if (std::ssize(ids) > page.PageSize) ids.resize(page.PageSize);
  return ids;
}

Result<std::vector<std::string>> listGroupNames(db::Handle& handle) {
  // UNION drops duplicates, so a group found in both tables is listed once. Names that only
  // clients carry are included as well.
  auto names =
      TRY(handle.Query<std::string>("SELECT name FROM client_groups WHERE name <> '' UNION "
                                    "SELECT group_name FROM clients WHERE group_name <> ''"));
  // Sorted here so that letters outside ASCII are compared without case too.
  std::ranges::stable_sort(names, {}, LowerUnicode);
  return names;
}

}  // namespace

Result<std::vector<ListedClient>> ListClients(db::Handle& handle, UnixMs now) {
  std::unordered_map<std::int64_t, std::vector<std::int64_t>> inbounds;
  // The order by inbound makes each client's list ascending, on which takeTraffic relies for the
  // first one.
  for (const auto& [client, inbound] : TRY((handle.Query<std::int64_t, std::int64_t>(
           "SELECT client_id, inbound_id FROM client_inbounds ORDER BY inbound_id"))))
    inbounds[client].push_back(inbound);
  TrafficsByEmail traffics = byEmail(TRY(GetAllClientTraffics(handle, now)));
  std::vector<ListedClient> clients;
  for (ClientRecord& record : TRY(db::Find<ClientRecord>(handle, "ORDER BY id"))) {
    ListedClient& client = clients.emplace_back();
    static_cast<ClientRecord&>(client) = std::move(record);
    // The record has to be in place before this, since client.Id comes from it. A client without
    // inbounds gets an empty list.
    client.InboundIds = std::move(inbounds[client.Id]);
    takeTraffic(client, traffics);
  }
  return clients;
}

Result<ClientPageResponse> ListPaged(db::Database& database, const ClientPageParams& params,
                                     const StateCriteria& criteria) {
  // A page below 1 becomes the first. A size of 0 becomes 25, and one of 1000 becomes 200.
  ClientPageResponse page{
      .Page = std::max<std::int64_t>(params.Page, 1),
      .PageSize = params.PageSize <= 0 ? usualPageSize : std::min(params.PageSize, largestPageSize)};
  // Counts, ids and records come from separate queries, and the snapshot keeps a write between
  // them from making them disagree.
  TRY(database.Snapshot([&](db::Handle& handle) -> Result<void> {
    ClientQuery clients = TRY(ClientQuery::On(handle, criteria));
    if (!params.Bare) page.Summary = TRY(summarise(handle, clients, criteria));
    page.Total = page.Summary ? page.Summary->Total : TRY(CountClients(handle));
    // Holds for an unfiltered request; findPage replaces it when there are conditions. The total
    // must also be set before findPage, which uses it to limit how far it skips.
    page.Filtered = page.Total;
    clients.Apply(params);
    page.Items = TRY(loadItems(handle, TRY(findPage(handle, clients, params, page)), criteria.Now));
    page.Groups = TRY(listGroupNames(handle));
    return {};
  }));
  return page;
}

}  // namespace store
