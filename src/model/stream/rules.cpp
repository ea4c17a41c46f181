#include "model/stream/rules.h"

#include <re2/re2.h>

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "model/stream/transports.h"

namespace {

bool isSetAndNotNone(std::string_view text) { return !text.empty() && text != "none"; }

bool speaksTls13(const json::value& stream) {
  const std::string_view newest = FindText(At(stream, "tlsSettings"), "maxVersion");
  return FindText(stream, "security") != "tls" || newest.empty() || newest == "1.3";
}

Result<void> checkTemplate(const json::value& storage) {
  if (!storage.is_object()) return Fail("XDRIVE template is not a valid storage template: not an object\n");
  for (const std::string_view operation : {"put", "get", "list", "delete"}) {
    const json::object* request = FindObject(storage, operation);
    if (!request || FindText(*request, "url").empty())
      return Fail("XDRIVE template needs put, get, list and delete operations, each with a url.\n");
  }
  const std::string names(FindText(*FindObject(storage, "list"), "namesRegex"));
  if (names.empty()) return Fail("XDRIVE template list needs a namesRegex.\n");
  const RE2 pattern(names, RE2::Quiet);
  if (!pattern.ok()) return Fail("XDRIVE template namesRegex does not compile: {}\n", pattern.error());
  if (pattern.NumberOfCapturingGroups() == 0)
    return Fail("XDRIVE template namesRegex needs one capture group for the object name.\n");
  return {};
}

Result<void> checkGoogleDrive(std::string_view folder, const json::array* secrets) {
  if (folder.empty())
    return FailAt({"remoteFolder"},
                  "XDRIVE needs a \"remoteFolder\": the id of the shared Google Drive folder.\n");
  const auto isGiven = [](const json::value& secret) {
    return secret.is_string() && !Trim(secret.get_string()).empty();
  };
  if (!secrets || secrets->size() != 3 || !std::ranges::all_of(*secrets, isGiven))
    return Fail("Google Drive needs 3 secrets, in order: ClientID, ClientSecret, RefreshToken.\n");
  return {};
}

}  // namespace

bool StreamUsesUdp(const json::value& stream) {
  return UsesUdp(FindText(stream, "network"), FindText(stream, "security"),
                 TextsOf(At(At(stream, "tlsSettings"), "alpn")));
}

bool UsesUdp(std::string_view network, std::string_view security, const std::vector<std::string>& alpn) {
  const StreamTransport* transport = FindTransport(LowerAscii(network));
  if (!transport) return false;
  const bool isHttp3 = EqualIgnoringCase(security, "tls") && alpn == std::vector<std::string>{"h3"};
  return transport->IsOverUdp || (transport->Name == "xhttp" && isHttp3);
}

// Whoever doesn't know a security would leave it out, and show a client's credentials to everybody.
bool CarriesTransport(std::string_view security, std::string_view network) {
  const std::string name = LowerAscii(security);
  if (name != "reality") return name.empty() || name == "none" || name == "tls";
  const StreamTransport* transport = FindTransport(network.empty() ? "tcp" : network);
  return transport && transport->FitsReality;
}

bool VlessEncryptionEnabled(const json::value& settings) {
  return isSetAndNotNone(FindText(settings, "encryption")) ||
         isSetAndNotNone(FindText(settings, "decryption"));
}

bool StreamSupportsFallbacks(const json::value& stream) {
  const std::string_view security = FindText(stream, "security");
  return FindText(stream, "network") == "tcp" && (security == "tls" || security == "reality");
}

bool InboundCanEnableTlsFlow(std::string_view protocol, const json::value& stream,
                             const json::value& settings) {
  if (protocol != "vless" || FindText(stream, "network") == "xdrive") return false;
  return VlessEncryptionEnabled(settings) || (StreamSupportsFallbacks(stream) && speaksTls13(stream));
}

std::string_view CoreFlow(std::string_view flow) {
  return flow == "xtls-rprx-vision-udp443" ? "xtls-rprx-vision" : flow;
}

bool AcceptsProxyProtocol(const json::value& stream) {
  if (At(At(stream, "sockopt"), "acceptProxyProtocol") == true) return true;
  const StreamTransport* transport = FindTransport(LowerAscii(FindText(stream, "network")));
  return transport && transport->MayExpectProxy &&
         At(At(stream, transport->SettingsKey()), "acceptProxyProtocol") == true;
}

Result<void> ValidateXDriveInbound(std::string_view protocol, const json::value& settings,
                                   const json::value& stream) {
  if (FindText(stream, "network") != "xdrive") return {};
  if (protocol != "vless") return Fail("XDRIVE carries only VLESS, not {}.\n", protocol);
  if (!isSetAndNotNone(FindText(settings, "decryption")))
    return FailAt({"decryption"}, "XDRIVE needs VLESS encryption: set the inbound's Decryption.\n");
  return {};
}

Result<void> ValidateXDriveStorage(const json::value& stream) {
  if (FindText(stream, "network") != "xdrive") return {};
  const json::object* found = FindObject(stream, "xdriveSettings");
  const json::object storage = found ? *found : json::object();
  const std::string_view service = FindText(storage, "service");
  const std::string folder = Trim(FindText(storage, "remoteFolder"));
  if (service == "local") {
    if (!folder.empty()) return {};
    return FailAt({"remoteFolder"}, "XDRIVE needs a \"remoteFolder\": the local folder both ends share.\n");
  }
  if (service == "template") {
    const json::value* requests = FindMember(storage, "template");
    if (requests && !requests->is_null()) return checkTemplate(*requests);
    return Fail("XDRIVE service \"template\" needs a \"template\" object describing the storage API.\n");
  }
  if (service == "Google Drive" || service == "google-drive")
    return checkGoogleDrive(folder, FindArray(storage, "secrets"));
  return Fail("unsupported XDRIVE service {}: use local, google-drive or template.\n", Quoted(service));
}

void KeepUpgradesToHttp1(json::object& stream) {
  if (!IsUpgrade(FindText(stream, "network"))) return;
  json::object* tls = FindObject(stream, "tlsSettings");
  json::array* alpn = tls ? FindArray(*tls, "alpn") : nullptr;
  if (alpn && !alpn->empty()) *alpn = json::array(1, "http/1.1");
}

void DropKeyLogs(json::object& settings) {
  VisitObjects(settings, [](std::string_view, json::object& part) {
    for (auto member = part.begin(); member != part.end();)
      member = FoldedKey(member->key()) == "masterkeylog" ? part.erase(member) : std::next(member);
  });
}

std::string WithoutEarlyData(std::string_view path) {
  const std::size_t question = path.find('?');
  if (question == path.npos) return std::string(path);
  std::vector<std::string> query = Split(path.substr(question + 1), '&');
  std::erase_if(query, [](const std::string& parameter) { return parameter.starts_with("ed="); });
  const std::string bare(question ? path.substr(0, question) : "/");
  return bare + (query.empty() ? "" : '?' + Join(query, "&"));
}

bool LiftXhttpSessionIDKeys(json::object& stream) {
  json::object* settings = FindObject(stream, "xhttpSettings");
  if (!settings) return false;
  constexpr std::pair<std::string_view, std::string_view> renamings[] = {
      {"sessionPlacement", "sessionIDPlacement"}, {"sessionKey", "sessionIDKey"}};
  bool changed = false;
  for (const auto& [from, to] : renamings) changed |= RenameMember(*settings, from, to);
  return changed;
}
