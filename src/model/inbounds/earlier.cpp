/*
 * Finds which parts of an inbound's connection details no longer match what apps were told, and
 * lists the columns that store such earlier details.
 */
#include "model/inbounds/earlier.h"

#include "base/json/json_members.h"
#include "model/meanings.h"

std::vector<std::string> Disagreements(const ToldParts& before, const ToldParts& now) {
  std::vector<std::string> found;
  for (const auto& [part, values] : before) {
    const auto stays = [&](const json::value& value) {
      return std::ranges::count(Elements(now, part), value) > 0;
    };
    const auto told = Elements(before, part);
    // Parts found only in `now` are not looked at. If a and b were told and only b stays, "alpn"
    // agrees, while another part is reported.
    const bool agrees = told.empty() || (part == "alpn" ? std::ranges::any_of(told, stays)
                                                        : std::ranges::all_of(told, stays));
    if (!agrees) found.emplace_back(part);
  }
  return found;
}

std::span<const Field> EarlierInbound::Fields() {
  // No column has a JSON name.
  static constexpr Field fields[] = {
      Column<&EarlierInbound::Id>("id", nullptr),
      Column<&EarlierInbound::InboundId>("inbound_id", nullptr).Indexes(),
      Column<&EarlierInbound::Since>("told_since", nullptr).Means(InUnixMs),
      Column<&EarlierInbound::Until>("told_until", nullptr).Means(InUnixMs),
      Column<&EarlierInbound::Told>("told", nullptr),
      Column<&EarlierInbound::IsVoid>("is_void", nullptr),
  };
  return fields;
}
