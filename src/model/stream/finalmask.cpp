#include "model/stream/finalmask.h"

#include <set>

#include "base/encoding/uuid.h"
#include "base/json/json_members.h"
#include "base/text/text.h"

namespace {

constexpr std::size_t shortestSalamanderPassword = 4;
constexpr int xdnsPayloadSize = 1232;

bool isMask(const json::value& mask, std::string_view type) {
  return EqualIgnoringCase(FindText(mask, "type"), type);
}

bool isUDPHopMask(const json::value& mask) { return isMask(mask, "udphop"); }

// Port hopping ----------------------------------------------------------------------------------------------

bool hasUDPHopMask(const json::value& finalmask) {
  return std::ranges::any_of(Elements(finalmask, "udp"), isUDPHopMask);
}

bool isEmptyHopValue(const json::value* value) {
  if (!value || value->is_null()) return true;
  if (value->is_string()) return Trim(value->get_string()).empty();
  return value->is_number() && EqualJson(*value, 0);
}

json::object udpHopMask(const json::value& ports, const json::value* interval) {
  json::object settings{{"mode", "intervalRemote"}, {"remotePorts", ports}};
  if (!isEmptyHopValue(interval)) settings["interval"] = *interval;
  return {{"type", "udphop"}, {"settings", std::move(settings)}};
}

// The domains and resolvers of an "xdns" mask ---------------------------------------------------------------

std::optional<int> legacyRecordType(std::string_view name) {
  if (name.empty() || name == "txt") return 16;
  if (name == "a") return 1;
  if (name == "aaaa") return 28;
  return std::nullopt;
}

// "example.com:aaaa"
std::optional<json::object> legacyXdnsDomain(std::string_view text) {
  const std::string trimmed = Trim(text);
  const std::size_t colon = std::min(trimmed.rfind(':'), trimmed.size());
  std::string_view name = std::string_view(trimmed).substr(0, colon);
  while (name.starts_with('.')) name.remove_prefix(1);
  while (name.ends_with('.')) name.remove_suffix(1);
  const std::string type = colon < trimmed.size() ? LowerAscii(trimmed.substr(colon + 1)) : "";
  const std::optional<int> number = legacyRecordType(type);
  if (!number || name.empty()) return std::nullopt;
  return json::object{{"names", {name}}, {"types", {*number}}, {"edns0", xdnsPayloadSize}};
}

// {"type": "udp", "settings": {"addr": "8.8.8.8:53"}}
std::optional<std::string> legacyXdnsResolverAddr(const json::value& resolver) {
  const std::string type = LowerAscii(Trim(FindText(resolver, "type")));
  const json::object* settings = FindObject(resolver, "settings");
  const std::string address = settings ? Trim(FindText(*settings, "addr")) : "";
  if ((type != "udp" && type != "tcp") || address.empty()) return std::nullopt;
  return type + "://" + address;
}

void upgradeXdnsDomainObject(json::object& domain) {
  if (!domain.contains("name")) return;
  const std::string name = Trim(FindText(domain, "name"));
  domain.erase("name");
  const json::array* stored = FindArray(domain, "names");
  json::array names = stored ? *stored : json::array();
  if (!name.empty() && std::ranges::find(names, json::value(name)) == names.end())
    names.insert(names.begin(), json::value(name));
  domain["names"] = std::move(names);
}

// Collects the upgraded domains and resolvers of one mask.
class XdnsSettings {
 public:
  void AddDomain(json::value domain) {
    if (json::object* object = domain.if_object()) {
      upgradeXdnsDomainObject(*object);
      note(*object);
      domains_.push_back(std::move(domain));
    } else if (domain.is_string()) {
      addOnce(legacyXdnsDomain(domain.get_string()));
    }
  }

  void AddResolver(json::value resolver) {
    if (resolver.is_string()) return addTextResolver(resolver.get_string());
    if (!resolver.is_object() || resolver.get_object().contains("addrs")) {
      resolvers_.push_back(std::move(resolver));
      return;
    }
    if (const auto address = legacyXdnsResolverAddr(resolver)) addAddress(*address);
  }

  void Store(json::object& settings) && {
    settings["domains"] = std::move(domains_);
    if (resolvers_.empty()) settings.erase("resolvers");
    else settings["resolvers"] = std::move(resolvers_);
  }

 private:
  // "example.com+udp://1.1.1.1:53"
  void addTextResolver(std::string_view text) {
    constexpr std::string_view separator = "+udp://";
    const std::size_t at = text.find(separator);
    if (at == text.npos) return;
    const std::string address = Trim(text.substr(at + separator.size()));
    auto domain = legacyXdnsDomain(text.substr(0, at));
    if (address.empty() || !domain) return;
    addOnce(std::move(domain));
    addAddress("udp://" + address);
  }

  void addAddress(const std::string& address) { resolvers_.push_back(json::object{{"addrs", {address}}}); }

  void addOnce(std::optional<json::object> domain) {
    if (!domain || seen_.contains(LowerAscii(domain->at("names").at(0).get_string()))) return;
    note(*domain);
    domains_.push_back(*std::move(domain));
  }

  void note(const json::object& domain) {
    for (const json::value& name : Elements(domain, "names"))
      if (name.is_string()) seen_.insert(LowerAscii(name.get_string()));
  }

  json::array domains_;
  json::array resolvers_;
  std::set<std::string> seen_;
};

bool isLegacyXdnsDomain(const json::value& domain) {
  return domain.is_string() || FindMember(domain, "name") != nullptr;
}

bool isLegacyXdnsResolver(const json::value& resolver) {
  return resolver.is_string() || (resolver.is_object() && !resolver.get_object().contains("addrs"));
}

bool upgradeLegacyXdnsSettings(json::object& settings) {
  const auto domains = Elements(settings, "domains");
  const auto resolvers = Elements(settings, "resolvers");
  if (std::ranges::none_of(domains, isLegacyXdnsDomain) &&
      std::ranges::none_of(resolvers, isLegacyXdnsResolver))
    return false;
  XdnsSettings upgraded;
  for (const json::value& domain : domains) upgraded.AddDomain(domain);
  for (const json::value& resolver : resolvers) upgraded.AddResolver(resolver);
  std::move(upgraded).Store(settings);
  return true;
}

// Minecraft profiles ----------------------------------------------------------------------------------------

bool isProfileName(std::string_view name) {
  return name.size() >= 3 && name.size() <= 16 &&
         std::ranges::all_of(name, [](unsigned char c) { return c == '_' || (c < 0x80 && std::isalnum(c)); });
}

bool isCompleteProfile(const json::value& profile) {
  return isProfileName(FindText(profile, "username")) && ParseUuid(FindText(profile, "uuid")) &&
         !FindText(profile, "texturesValue").empty() && !FindText(profile, "texturesSignature").empty();
}

bool isIncompleteXmcMask(const json::value& mask) {
  if (FindText(mask, "type") != "xmc") return false;
  const json::object* settings = FindObject(mask, "settings");
  const json::array* profiles = settings ? FindArray(*settings, "profiles") : nullptr;
  return !profiles || profiles->empty() || !std::ranges::all_of(*profiles, isCompleteProfile);
}

bool isRandSet(const json::value* rand) {
  if (!rand) return false;
  if (rand->is_string()) return !rand->get_string().empty() && *rand != "0" && *rand != "0-0";
  return rand->is_number() && rand->to_number<double>() > 0;
}

}  // namespace

Result<void> CheckSalamanderPasswords(const json::value& finalmask) {
  for (const json::value& mask : Elements(finalmask, "udp")) {
    if (!isMask(mask, "salamander")) continue;
    const json::object* settings = FindObject(mask, "settings");
    if (!settings || FindText(*settings, "password").size() < shortestSalamanderPassword)
      return Fail("salamander finalmask password must be at least {} bytes; xray-core refuses a shorter one",
                  shortestSalamanderPassword);
  }
  return {};
}

bool HasTwoSidedMask(const json::value& finalmask, std::string_view list, std::string_view besides) {
  const auto needsNobody = [&](const json::value& mask) {
    return isMask(mask, "fragment") || isMask(mask, "noise") || isUDPHopMask(mask) || isMask(mask, besides);
  };
  return !std::ranges::all_of(Elements(finalmask, list), needsNobody);
}

bool UpgradeLegacyUDPHop(json::value& finalmask) {
  json::object* parameters = FindObject(finalmask, "quicParams");
  const json::value* legacy = parameters ? parameters->if_contains("udpHop") : nullptr;
  if (!legacy) return false;
  const json::value hop = *legacy;
  parameters->erase("udpHop");
  if (parameters->empty()) finalmask.get_object().erase("quicParams");

  const json::value* ports = FindMember(hop, "ports");
  if (isEmptyHopValue(ports) || hasUDPHopMask(finalmask)) return true;
  json::value& masks = finalmask.get_object()["udp"];
  if (!masks.is_array()) masks = json::array();
  masks.get_array().push_back(udpHopMask(*ports, FindMember(hop, "interval")));
  return true;
}

bool NormalizeUDPHop(json::value& finalmask) {
  json::array* masks = FindArray(finalmask, "udp");
  if (!masks) return false;
  const auto count = std::ranges::count_if(*masks, isUDPHopMask);
  if (count == 0 || (count == 1 && isUDPHopMask(masks->back()))) return false;
  json::array kept;
  json::value last;
  for (json::value& mask : *masks) {
    if (isUDPHopMask(mask)) last = std::move(mask);
    else kept.push_back(std::move(mask));
  }
  kept.push_back(std::move(last));
  *masks = std::move(kept);
  return true;
}

void DowngradeUDPHop(json::value& finalmask) {
  if (!hasUDPHopMask(finalmask)) return;
  NormalizeUDPHop(finalmask);
  json::object& all = finalmask.get_object();
  json::array& masks = all.at("udp").get_array();
  const json::value settings = At(masks.back(), "settings");
  masks.pop_back();
  if (masks.empty()) all.erase("udp");

  const json::value* ports = FindMember(settings, "remotePorts");
  if (isEmptyHopValue(ports)) return;
  json::object hop{{"ports", *ports}};
  if (const json::value* interval = FindMember(settings, "interval"); !isEmptyHopValue(interval))
    hop["interval"] = *interval;
  EnsureObject(all, "quicParams")["udpHop"] = std::move(hop);
}

json::value WithoutUDPHop(json::value finalmask) {
  if (json::array* masks = FindArray(finalmask, "udp"))
    masks->erase(std::remove_if(masks->begin(), masks->end(), isUDPHopMask), masks->end());
  return finalmask;
}

bool UpgradeLegacyXdns(json::value& finalmask) {
  bool changed = false;
  for (json::value& mask : Elements(finalmask, "udp"))
    if (json::object* settings = isMask(mask, "xdns") ? FindObject(mask, "settings") : nullptr)
      changed |= upgradeLegacyXdnsSettings(*settings);
  return changed;
}

int DropEmptyRandPackets(json::value& value) {
  int dropped = 0;
  if (json::object* object = value.if_object()) {
    const json::array* packet = FindArray(*object, "packet");
    if (packet && packet->empty() && isRandSet(object->if_contains("rand"))) {
      object->erase("packet");
      ++dropped;
    }
    for (auto& member : *object) dropped += DropEmptyRandPackets(member.value());
  } else if (json::array* array = value.if_array()) {
    for (json::value& element : *array) dropped += DropEmptyRandPackets(element);
  }
  return dropped;
}

int IncompleteXmcMaskCount(const json::value& stream) {
  const json::object* finalmask = FindObject(stream, "finalmask");
  const json::array* masks = finalmask ? FindArray(*finalmask, "tcp") : nullptr;
  return masks ? static_cast<int>(std::ranges::count_if(*masks, isIncompleteXmcMask)) : 0;
}

int StripIncompleteXmcMasks(json::object& stream) {
  json::object* finalmask = FindObject(stream, "finalmask");
  json::array* masks = finalmask ? FindArray(*finalmask, "tcp") : nullptr;
  if (!masks) return 0;
  const std::size_t before = masks->size();
  masks->erase(std::remove_if(masks->begin(), masks->end(), isIncompleteXmcMask), masks->end());
  const int stripped = static_cast<int>(before - masks->size());
  if (!stripped || !masks->empty()) return stripped;
  finalmask->erase("tcp");
  if (finalmask->empty()) stream.erase("finalmask");
  return stripped;
}
