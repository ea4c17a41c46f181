/*
 * Lists the JSON keys of the summary that a panel sends its master about a node.
 */
#include "model/node_summary.h"

std::span<const Field> NodeSummary::Fields() {
  // These are keys without columns, as the summary isn't stored. xrayError is left out when empty,
  // so a reader must cope without it.
  static constexpr Field fields[] = {
      Key<&NodeSummary::Guid>("guid"),
      Key<&NodeSummary::ParentGuid>("parentGuid"),
      Key<&NodeSummary::Name>("name"),
      Key<&NodeSummary::Address>("address"),
      Key<&NodeSummary::Scheme>("scheme"),
      Key<&NodeSummary::Port>("port"),
      Key<&NodeSummary::Status>("status"),
      Key<&NodeSummary::LastHeartbeat>("lastHeartbeat"),
      Key<&NodeSummary::LatencyMs>("latencyMs"),
      Key<&NodeSummary::PanelVersion>("panelVersion"),
      Key<&NodeSummary::XrayVersion>("xrayVersion"),
      Key<&NodeSummary::XrayState>("xrayState"),
      Key<&NodeSummary::XrayError>("xrayError").OmitEmpty(),
  };
  return fields;
}
