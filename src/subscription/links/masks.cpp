/*
 * Reduces a stream's masks to what clients need and writes them as JSON into the link parameter
 * "fm". Both public functions end in setMasks, which filters through forClients, so the masks of
 * an endpoint pass the same lists of types as those of the stream. For one link,
 * ApplyFinalMaskParams has to run first, since the endpoint's version is meant to replace its
 * value.
 */
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/collect/client_side.h"
#include "subscription/links/parameters.h"

namespace subscription {
namespace {

// A mask whose type is missing from its list is dropped, so a new type has to be added here to
// reach links.
constexpr std::string_view tcpMaskTypes[] = {"header-custom", "fragment", "sudoku", "xmc"};
constexpr std::string_view udpMaskTypes[] = {"salamander",    "mkcp-legacy", "xdns",   "xicmp", "noise",
                                             "header-custom", "realm",       "udphop", "sudoku"};

void copyMasks(const json::object& from, std::string_view list, std::span<const std::string_view> types,
               json::object& to) {
  json::array kept;
  for (const json::value& mask : Elements(from, list)) {
    const std::string_view type = FindText(mask, "type");
    if (!std::ranges::count(types, type)) continue;
    // Builds the copy from type and settings alone, so other members of a mask don't get into
    // links. The masks keep their order.
    json::object copy{{"type", type}};
    if (const json::object* settings = FindObject(mask, "settings"); settings && !settings->empty())
      copy["settings"] = *settings;
    kept.push_back(std::move(copy));
  }
  if (!kept.empty()) to[list] = std::move(kept);
}

json::object normalizeFinalMask(const json::object& finalmask) {
  json::object normalized;
  copyMasks(finalmask, "tcp", tcpMaskTypes, normalized);
  copyMasks(finalmask, "udp", udpMaskTypes, normalized);
  if (const json::object* parameters = FindObject(finalmask, "quicParams");
      parameters && !parameters->empty())
    normalized["quicParams"] = *parameters;
  return normalized;
}

bool hasFinalMaskContent(const json::value& value) {
  // The projection spells out its return type to hand on a reference; otherwise each member would
  // be copied.
  if (value.is_object())
    return std::ranges::any_of(value.get_object(), hasFinalMaskContent,
                               [](const auto& member) -> const json::value& { return member.value(); });
  if (value.is_array()) return std::ranges::any_of(value.get_array(), hasFinalMaskContent);
  // Numbers and booleans count as content, even 0 and false, while {"a": {"b": ""}} has none.
  return !value.is_null() && !(value.is_string() && value.get_string().empty());
}

// Returns null if nothing is left for clients.
json::value forClients(const json::object* finalmask) {
  if (!finalmask) return nullptr;
  json::value masks = WithLegacyFragmentRanges(normalizeFinalMask(*finalmask));
  NormalizeUDPHop(masks);
  // Catches what the tests for emptiness above let through, such as "quicParams" whose members are
  // all blank.
  return hasFinalMaskContent(masks) ? std::move(masks) : nullptr;
}

void setMasks(const json::object* finalmask, LinkParams& params) {
  // Never removes "fm": if nothing is left for clients, an earlier value stays.
  if (const json::value masks = forClients(finalmask); !masks.is_null()) params["fm"] = SortedJson(masks);
}

}  // namespace

void ApplyFinalMaskParams(const json::value& stream, LinkParams& params) {
  setMasks(FindObject(stream, "finalmask"), params);
}

void ApplyEndpointFinalMask(const json::value& stream, const Endpoint& endpoint, LinkParams& params) {
  if (endpoint.FinalMask.empty()) return;
  const auto added = ParseJsonObject(endpoint.FinalMask);
  // Masks that don't parse are treated like none, and "fm" keeps the stream's own.
  if (!added) return;
  const json::object merged = MergeFinalMask(forClients(FindObject(stream, "finalmask")), *added);
  setMasks(&merged, params);
}

}  // namespace subscription
