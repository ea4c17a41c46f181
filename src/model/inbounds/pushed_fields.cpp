/*
 * Divides the columns of an inbound between those a panel keeps for itself and those that are
 * pushed, with "id", "settings" and "tag" in neither list. Both lists are picked from
 * Inbound::Fields() on first use and then kept.
 */
#include "model/inbounds/pushed_fields.h"

#include "base/json/copy_fields.h"

namespace {

bool isNoted(const Field& field) {
  constexpr std::string_view noted[] = {
      "user_id",          "up",          "down", "ended_by", "last_traffic_reset_time", "node_id",
      "origin_node_guid", "certificates"};
  return std::ranges::count(noted, field.Column);
}

std::vector<Field> columnsWhere(const std::function<bool(const Field&)>& selects) {
  std::vector<Field> fields;
  // Fields without a column are dropped before `selects` runs, as the predicates compare Column as
  // text.
  for (const Field& field : Inbound::Fields())
    if (field.Column && selects(field)) fields.push_back(field);
  return fields;
}

}  // namespace

const std::vector<Field>& PushedInboundFields() {
  constexpr std::string_view others[] = {"id", "settings", "tag"};
  static const std::vector<Field> fields = columnsWhere(
      [&](const Field& field) { return !isNoted(field) && !std::ranges::count(others, field.Column); });
  return fields;
}

// What isn't pushed keeps its default in `form`, so inbounds that differ only in counters give the
// same text.
std::string PushedForm(const Inbound& inbound) {
  Inbound form;
  CopyFields(PushedInboundFields(), inbound, form);
  return ToJson(form).Text;
}

const std::vector<Field>& NotedInboundFields() {
  static const std::vector<Field> fields = columnsWhere(isNoted);
  return fields;
}
