#include "store/views/client_lists.h"

namespace store {

std::span<const Field> ClientPageParams::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientPageParams::Page>("page"),
      Key<&ClientPageParams::PageSize>("pageSize"),
      Key<&ClientPageParams::Search>("search"),
      Key<&ClientPageParams::Words>("words"),
      Key<&ClientPageParams::Keys>("keys"),
      Key<&ClientPageParams::Filter>("filter"),
      Key<&ClientPageParams::Protocol>("protocol"),
      Key<&ClientPageParams::Inbound>("inbound"),
      Key<&ClientPageParams::Sort>("sort"),
      Key<&ClientPageParams::Order>("order"),
      Key<&ClientPageParams::ExpiryFrom>("expiryFrom"),
      Key<&ClientPageParams::ExpiryTo>("expiryTo"),
      Key<&ClientPageParams::UsageFrom>("usageFrom"),
      Key<&ClientPageParams::UsageTo>("usageTo"),
      Key<&ClientPageParams::AutoRenew>("autoRenew"),
      Key<&ClientPageParams::HasTgID>("hasTgId"),
      Key<&ClientPageParams::HasComment>("hasComment"),
      Key<&ClientPageParams::Group>("group"),
  };
  return fields;
}

std::span<const Field> ClientSlim::Fields() {
  static constexpr Field own[] = {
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
      Key<&ClientSlim::CreatedAt>("createdAt"),
      Key<&ClientSlim::UpdatedAt>("updatedAt"),
  };
  static const std::vector<Field> fields = WithMeaningsOf(ClientRecord::Fields(), own);
  return fields;
}

std::span<const Field> ClientsSummary::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientsSummary::Total>("total"),
      Key<&ClientsSummary::Active>("active"),
      Key<&ClientsSummary::OnlineCount>("onlineCount"),
      Key<&ClientsSummary::DepletedCount>("depletedCount"),
      Key<&ClientsSummary::ExpiringCount>("expiringCount"),
      Key<&ClientsSummary::DeactiveCount>("deactiveCount"),
      Key<&ClientsSummary::Online>("online").ShowEmptyList(),
      Key<&ClientsSummary::Depleted>("depleted").ShowEmptyList(),
      Key<&ClientsSummary::Expiring>("expiring").ShowEmptyList(),
      Key<&ClientsSummary::Deactive>("deactive").ShowEmptyList(),
  };
  return fields;
}

std::span<const Field> ClientPageResponse::Fields() {
  static constexpr Field fields[] = {
      Nested<&ClientPageResponse::Items>("items"),
      Key<&ClientPageResponse::Total>("total"),
      Key<&ClientPageResponse::Filtered>("filtered").Means("how many match the search and the filters"),
      Key<&ClientPageResponse::Page>("page"),
      Key<&ClientPageResponse::PageSize>("pageSize"),
      Nested<&ClientPageResponse::Summary>("summary"),
      Key<&ClientPageResponse::Groups>("groups").ShowEmptyList(),
  };
  return fields;
}

}  // namespace store
