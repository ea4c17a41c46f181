/*
 * Maps an outbound subscription to its table and to JSON, covering its settings, the result of the
 * latest fetch and the times of its row.
 */
#include "model/outbound_subscription.h"

#include "model/meanings.h"

std::span<const Field> OutboundSubscription::Fields() {
  // The identities and names of the links are stored, but have no JSON key. The count of outbounds
  // is the reverse: it has no column and must be filled in before the JSON is written. Units
  // differ: the interval and last_updated are in seconds, so 600 is ten minutes, whereas
  // created_at and updated_at are in milliseconds.
  static constexpr Field fields[] = {
      Column<&OutboundSubscription::Id>("id", "id"),
      Column<&OutboundSubscription::Remark>("remark", "remark"),
      Column<&OutboundSubscription::Url>("url", "url"),
      Column<&OutboundSubscription::Enabled>("enabled", "enabled"),
      Column<&OutboundSubscription::AllowPrivate>("allow_private", "allowPrivate"),
      Column<&OutboundSubscription::AllowInsecure>("allow_insecure", "allowInsecure"),
      Column<&OutboundSubscription::UserAgent>("user_agent", "userAgent"),
      Column<&OutboundSubscription::TagPrefix>("tag_prefix", "tagPrefix"),
      Column<&OutboundSubscription::UpdateInterval>("update_interval", "updateInterval").Means("in seconds"),
      Column<&OutboundSubscription::Priority>("priority", "priority"),
      Column<&OutboundSubscription::Prepend>("prepend", "prepend"),
      Column<&OutboundSubscription::LastUpdated>("last_updated", "lastUpdated").Means(InUnixSeconds),
      Column<&OutboundSubscription::LastError>("last_error", "lastError"),
      Column<&OutboundSubscription::LastFetchedOutbounds>("last_fetched_outbounds", "lastFetchedOutbounds"),
      Column<&OutboundSubscription::LinkIdentities>("link_identities", nullptr),
      Column<&OutboundSubscription::LinkNames>("link_names", nullptr),
      Key<&OutboundSubscription::OutboundCount>("outboundCount"),
      Column<&OutboundSubscription::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&OutboundSubscription::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
  };
  return fields;
}
