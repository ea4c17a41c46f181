#include "model/inbounds/earlier.h"

#include "model/meanings.h"

std::span<const Field> EarlierInbound::Fields() {
  static constexpr Field fields[] = {
      Column<&EarlierInbound::Id>("id", nullptr),
      Column<&EarlierInbound::InboundId>("inbound_id", nullptr).Indexes(),
      Column<&EarlierInbound::Since>("told_since", nullptr).Means(InUnixMs),
      Column<&EarlierInbound::Until>("told_until", nullptr).Means(InUnixMs),
      Column<&EarlierInbound::Form>("form", nullptr),
      Column<&EarlierInbound::IsVoid>("is_void", nullptr),
  };
  return fields;
}
