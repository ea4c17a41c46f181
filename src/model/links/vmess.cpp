#include <cmath>

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "model/links/forms.h"
#include "model/links/stream.h"
#include "model/stream/transports.h"

namespace {

constexpr std::string_view scheme = "vmess://";

// Members that mean the same as the query parameter of that name in other links.
constexpr std::string_view sharedKeys[] = {"host", "path",     "authority",    "sni", "fp",
                                           "alpn", "ech",      "vcn",          "pcs", "cs",
                                           "fm",   "insecure", "allowInsecure"};

constexpr std::string_view vmessXhttpKeys[] = {"xPaddingBytes",        "xPaddingObfsMode",
                                               "xPaddingKey",          "xPaddingHeader",
                                               "xPaddingPlacement",    "xPaddingMethod",
                                               "sessionIDPlacement",   "sessionIDKey",
                                               "sessionIDTable",       "sessionIDLength",
                                               "seqPlacement",         "seqKey",
                                               "uplinkDataPlacement",  "uplinkDataKey",
                                               "uplinkHTTPMethod",     "uplinkChunkSize",
                                               "scMaxEachPostBytes",   "scMinPostsIntervalMs",
                                               "scMaxBufferedPosts",   "scStreamUpServerSecs",
                                               "serverMaxHeaderBytes", "noSSEHeader",
                                               "noGRPCHeader",         "xmux",
                                               "downloadSettings",     "headers"};

constexpr std::pair<std::string_view, std::string_view> xhttpLegacyKeys[] = {
    {"sessionPlacement", "sessionIDPlacement"}, {"sessionKey", "sessionIDKey"}};

Result<json::object> decode(std::string_view text) {
  const std::string bytes = TRY(Wrap(Base64DecodeAny(text), "vmess decode"));
  auto value = TRY(Wrap(ParseJson(bytes), "vmess json"));
  if (value.is_null()) return json::object();
  if (!value.is_object()) return Fail("vmess json: not an object");
  return std::move(value.get_object());
}

// Returns nullopt if the member is missing or not a string.
std::optional<std::string_view> textOf(const json::object& link, std::string_view key) {
  const json::value* member = link.if_contains(key);
  if (!member || !member->is_string()) return std::nullopt;
  return member->get_string();
}

// Translates the members into the parameters that other links use.
LinkQuery queryOf(const json::object& link) {
  const std::string_view network = FindText(link, "net");
  LinkQuery query;
  for (const std::string_view key : sharedKeys) query.Set(std::string(key), FindText(link, key));
  query.Set("type", network);
  query.Set("security", FindText(link, "tls") == "tls" ? "tls" : "none");
  query.Set("headerType", FindText(link, "type"));
  query.Set("mode", FindText(link, network == "grpc" ? "type" : "mode"));
  query.Set("seed", FindText(link, "path"));
  query.Set("mtu", std::to_string(IntegerOf(At(link, "mtu"))));
  query.Set("tti", std::to_string(IntegerOf(At(link, "tti"))));
  return query;
}

void copyXhttpSettings(const json::object& link, json::object& settings) {
  for (const std::string_view key : vmessXhttpKeys)
    if (const json::value* value = link.if_contains(key)) settings[key] = *value;
  for (const auto& [legacy, current] : xhttpLegacyKeys)
    if (const std::string_view text = FindText(link, legacy); !text.empty()) settings.emplace(current, text);
}

// In a query an empty path counts as missing and becomes "/". Here it stays empty.
void keepEmptyPath(json::object& stream) {
  const StreamTransport* transport = FindTransport(FindText(stream, "network"));
  if (transport && transport->HasPath) stream.at(transport->SettingsKey()).at("path") = "";
  json::object* tcp = FindObject(stream, "tcpSettings");
  if (json::object* request = tcp ? FindObject(tcp->at("header"), "request") : nullptr)
    (*request)["path"] = json::array();
}

json::object streamOf(const json::object& link) {
  json::object stream = StreamOfQuery(queryOf(link), "none");
  if (textOf(link, "path") == "") keepEmptyPath(stream);
  if (json::object* settings = FindObject(stream, "xhttpSettings")) copyXhttpSettings(link, *settings);
  return stream;
}

json::object vmessServer(const json::object& link) {
  std::string_view cipher = textOf(link, "scy").value_or("auto");
  if (cipher == "none" || cipher == "zero") cipher = "auto";
  json::object user{{"id", FindText(link, "id")}, {"security", cipher}};
  return {{"address", FindText(link, "add")},
          {"port", IntegerOf(At(link, "port"))},
          {"users", json::array({std::move(user)})}};
}

std::string vmessIdentity(json::object link) {
  link.erase("ps");
  return "vmess:" + SortedJson(link);
}

}  // namespace

Result<ParseResult> ParseVmess(std::string_view link) {
  const json::object members = TRY(decode(link.substr(scheme.size())));
  return ParseResult{{{"protocol", "vmess"},
                      {"tag", FindText(members, "ps")},
                      {"settings", json::object{{"vnext", json::array({vmessServer(members)})}}},
                      {"streamSettings", streamOf(members)}},
                     vmessIdentity(members),
                     AllowsInsecure(queryOf(members))};
}

std::optional<json::object> VmessLinkMembers(std::string_view link) {
  if (!link.starts_with(scheme)) return std::nullopt;
  auto members = ParseJsonObject(Base64DecodeAny(link.substr(scheme.size())).value_or(""));
  return members ? std::optional(*std::move(members)) : std::nullopt;
}
