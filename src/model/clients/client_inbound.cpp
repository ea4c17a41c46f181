/*
 * Ties the members of ClientInbound to columns and JSON keys; the password override has a column
 * but no JSON key.
 */
#include "model/clients/client_inbound.h"

std::span<const Field> ClientInbound::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientInbound::ClientId>("client_id", "clientId"),
      Column<&ClientInbound::InboundId>("inbound_id", "inboundId").Indexes(),
      Column<&ClientInbound::FlowOverride>("flow_override", "flowOverride"),
      Column<&ClientInbound::PasswordOverride>("password_override", nullptr),
      Column<&ClientInbound::CreatedAt>("created_at", "createdAt"),
  };
  return fields;
}
