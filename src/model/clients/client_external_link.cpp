/*
 * Ties the members of ClientExternalLink to their database columns and JSON keys, so that storage
 * and JSON work from one table.
 */
#include "model/clients/client_external_link.h"

std::span<const Field> ClientExternalLink::Fields() {
  // In each entry the column name comes first and the JSON key second. The array is static because
  // the returned span only points at it and would dangle otherwise.
  static constexpr Field fields[] = {
      Column<&ClientExternalLink::Id>("id", "id"),
      Column<&ClientExternalLink::ClientId>("client_id", "clientId").Indexes(),
      Column<&ClientExternalLink::Kind>("kind", "kind"),
      Column<&ClientExternalLink::Value>("value", "value"),
      Column<&ClientExternalLink::Remark>("remark", "remark"),
      Column<&ClientExternalLink::Enable>("enable", "enable"),
      Column<&ClientExternalLink::ExpiryTime>("expiry_time", "expiryTime"),
      Column<&ClientExternalLink::NamePrefix>("name_prefix", "namePrefix"),
      Column<&ClientExternalLink::LastFetchAt>("last_fetch_at", "lastFetchAt"),
      Column<&ClientExternalLink::LastFetchError>("last_fetch_error", "lastFetchError"),
      Column<&ClientExternalLink::SortIndex>("sort_index", "sortIndex"),
      Column<&ClientExternalLink::CreatedAt>("created_at", "createdAt"),
  };
  return fields;
}
