/*
 * Ties the members of the client list's request and reply structs to the keys they go by outside,
 * with a meaning where the key alone doesn't tell enough. Each Fields() returns a view of a static
 * table, so the view stays valid after the call. The tables build on one another: ListedClient
 * extends ClientWithAttachments, and ClientSlim borrows from ListedClient, so that a shared key
 * needs its explanation just once.
 */
#include "model/meanings.h"
#include "store/views/client_lists.h"

namespace store {

// The texts only describe the parameters. The default of 25, the limit of 200, the filter names
// and the sort names are not applied here, so whoever changes one of them where it takes effect
// must change the text too.
std::span<const Field> ClientPageParams::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientPageParams::Page>("page").Means("the first is 1"),
      Key<&ClientPageParams::PageSize>("pageSize").Means("25 if it is missing, at most 200"),
      Key<&ClientPageParams::Search>("search").Means("in names, comments, ids and keys"),
      Key<&ClientPageParams::Words>("words").Means("like search, but only in names, comments and groups"),
      Key<&ClientPageParams::Keys>("keys").Means("like search, but only in ids and keys"),
      Key<&ClientPageParams::Filter>("filter").Means(
          "some of active, online, deactive, depleted, expiring and noServer, separated by commas; noServer "
          "are those whom no server lets in now"),
      Key<&ClientPageParams::Protocol>("protocol").Means("separated by commas"),
      Key<&ClientPageParams::Inbound>("inbound").Means("ids, separated by commas"),
      Key<&ClientPageParams::OnlyInbound>("onlyInbound")
          .Means("ids, separated by commas: those who have no server but these"),
      Key<&ClientPageParams::Sort>("sort").Means(
          "email, enable, traffic, remaining, expiryTime, inboundIds, createdAt, updatedAt, lastOnline or "
          "match: first whoever is called like the search, then whose names begin so"),
      Key<&ClientPageParams::Order>("order").Means("descend, or ascending"),
      Key<&ClientPageParams::ExpiryFrom>("expiryFrom").Means(InUnixMs),
      Key<&ClientPageParams::ExpiryTo>("expiryTo").Means(InUnixMs),
      Key<&ClientPageParams::UsageFrom>("usageFrom").Means(InBytes),
      Key<&ClientPageParams::UsageTo>("usageTo").Means(InBytes),
      Key<&ClientPageParams::AutoRenew>("autoRenew").Means("on or off"),
      Key<&ClientPageParams::HasTgID>("hasTgId").Means("yes or no"),
      Key<&ClientPageParams::HasComment>("hasComment").Means("yes or no"),
      Key<&ClientPageParams::Group>("group").Means("names, separated by commas"),
      Key<&ClientPageParams::Bare>("bare").Means("1 leaves out the summary, which takes as long as a search"),
  };
  return fields;
}

// WithMore puts the table together at run time, so it is a static const vector and not a constexpr
// array. It is built at the first call, and C++ guarantees that this happens once even if several
// threads call at the same time.
std::span<const Field> ListedClient::Fields() {
  static const std::vector<Field> fields =
      WithMore(ClientWithAttachments::Fields(),
               {Key<&ListedClient::IsServed>("served").Means("whether any server lets him in now"),
                Nested<&ListedClient::Hindrances>("hindrances")
                    .Means("why he isn't served as he should be, the most important first")
                    .OmitEmpty()});
  return fields;
}

// The entries carry no meanings of their own. A key that is added here and needs explaining should
// therefore get its text in ListedClient or ClientWithAttachments, under the same key.
std::span<const Field> ClientSlim::Fields() {
  static constexpr Field own[] = {
      Key<&ClientSlim::Id>("id"),
      Key<&ClientSlim::Email>("email"),
      Key<&ClientSlim::SubID>("subId"),
      Key<&ClientSlim::Enable>("enable"),
      Key<&ClientSlim::TotalGB>("totalGB"),
      Key<&ClientSlim::ExpiryTime>("expiryTime"),
      Key<&ClientSlim::LimitIP>("limitIp"),
      Key<&ClientSlim::LimitHwid>("limitHwid"),
      Key<&ClientSlim::Reset>("reset"),
      Key<&ClientSlim::ResetDay>("resetDay"),
      Key<&ClientSlim::ResetWeekday>("resetWeekday"),
      Key<&ClientSlim::ResetMax>("resetMax"),
      Key<&ClientSlim::Group>("group").OmitEmpty(),
      Key<&ClientSlim::Comment>("comment").OmitEmpty(),
      Key<&ClientSlim::InboundIds>("inboundIds"),
      Nested<&ClientSlim::Traffic>("traffic").OmitEmpty(),
      Key<&ClientSlim::IsServed>("served"),
      Nested<&ClientSlim::Hindrances>("hindrances").OmitEmpty(),
      Key<&ClientSlim::CreatedAt>("createdAt"),
      Key<&ClientSlim::UpdatedAt>("updatedAt"),
  };
  // ListedClient::Fields() is called inside the initializer, so its table is complete before this
  // one is built, whichever of the two is asked for first.
  static const std::vector<Field> fields = WithMeaningsOf(ListedClient::Fields(), own);
  return fields;
}

// Each group has a count and a list as separate members, so neither is derived from the other
// here. ShowEmptyList is set on the lists so that a group without clients still appears as a list.
std::span<const Field> ClientsSummary::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientsSummary::Total>("total"),
      Key<&ClientsSummary::Active>("active"),
      Key<&ClientsSummary::OnlineCount>("onlineCount"),
      Key<&ClientsSummary::DepletedCount>("depletedCount"),
      Key<&ClientsSummary::ExpiringCount>("expiringCount"),
      Key<&ClientsSummary::DeactiveCount>("deactiveCount"),
      Key<&ClientsSummary::NoServerCount>("noServerCount"),
      Key<&ClientsSummary::Online>("online").ShowEmptyList(),
      Key<&ClientsSummary::Depleted>("depleted").ShowEmptyList(),
      Key<&ClientsSummary::Expiring>("expiring").ShowEmptyList(),
      Key<&ClientsSummary::Deactive>("deactive").ShowEmptyList(),
      Key<&ClientsSummary::NoServer>("noServer").ShowEmptyList(),
  };
  return fields;
}

// Summary may be left out, as a request with "bare" set to 1 wants it, so readers can't rely on
// the key. Groups is shown even when it is empty.
std::span<const Field> ClientPageResponse::Fields() {
  static constexpr Field fields[] = {
      Nested<&ClientPageResponse::Items>("items"),
      Key<&ClientPageResponse::Total>("total"),
      Key<&ClientPageResponse::Filtered>("filtered").Means("how many match the search and the filters"),
      Key<&ClientPageResponse::Page>("page"),
      Key<&ClientPageResponse::PageSize>("pageSize"),
      Nested<&ClientPageResponse::Summary>("summary").OmitEmpty(),
      Key<&ClientPageResponse::Groups>("groups").ShowEmptyList(),
  };
  return fields;
}

}  // namespace store
