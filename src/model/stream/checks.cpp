#include "model/stream/checks.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"
#include "model/stream/transports.h"

namespace {

// Whether the certificate has a file name under the key `file`, or inline lines under the key `content`.
bool isGiven(const json::value& certificate, std::string_view file, std::string_view content) {
  if (const std::string_view name = FindText(certificate, file); !name.empty()) return !Trim(name).empty();
  return std::ranges::any_of(Elements(certificate, content), [](const json::value& line) {
    return line.is_string() && !Trim(line.get_string()).empty();
  });
}

bool isNullOr(json::kind kind, const json::value* value) {
  return !value || value->is_null() || value->kind() == kind;
}

Result<json::value> readStream(std::string_view text) {
  json::value stream = TRY(ParseJson(text));
  if (!isNullOr(json::kind::object, &stream)) return Fail("not a JSON object");
  if (!isNullOr(json::kind::string, FindMember(stream, "security"))) return Fail("security is no text");
  return stream;
}

Result<std::span<const json::value>> readCertificates(const json::value& stream) {
  const json::value* tls = FindMember(stream, "tlsSettings");
  if (!tls) return {};
  if (!isNullOr(json::kind::object, tls)) return Fail("not a JSON object");
  if (!isNullOr(json::kind::array, FindMember(*tls, "certificates"))) return Fail("certificates are no list");
  return Elements(*tls, "certificates");
}

bool renameMethod(json::object& stream) {
  const std::string method(FindText(stream, "method"));
  if (method.empty()) return false;
  stream["network"] = method;
  stream.erase("method");
  return true;
}

// Replaces the core's other names for a transport, whose case doesn't count.
bool renameNetwork(json::object& stream) {
  const std::string given(FindText(stream, "network"));
  std::string usual = LowerAscii(given);
  if (const StreamTransport* transport = FindTransport(usual)) usual = transport->Name;
  if (usual == given) return false;
  stream["network"] = usual;
  return true;
}

bool renameTransportSettings(json::object& stream) {
  struct Renaming {
    std::string_view Other;
    std::string_view Usual;
    bool OtherWins;  // in the core, where both are there
  };
  constexpr Renaming renamings[] = {{"rawSettings", "tcpSettings", true},
                                    {"splithttpSettings", "xhttpSettings", false}};
  bool changed = false;
  for (const auto& [other, usual, otherWins] : renamings) {
    const json::value settings = At(stream, other);
    if (!stream.erase(other)) continue;
    if (settings.is_object() && (otherWins || !FindObject(stream, usual))) stream[usual] = settings;
    changed = true;
  }
  return changed;
}

// The core takes numbers for these ranges too, but subscriptions pass on only text.
bool writeXhttpRangesAsText(json::object& stream) {
  json::object* settings = FindObject(stream, "xhttpSettings");
  if (!settings) return false;
  bool changed = false;
  for (json::object* object : {settings, FindObject(*settings, "extra")})
    for (const char* key :
         {"xPaddingBytes", "sessionIDLength", "scMaxEachPostBytes", "scMinPostsIntervalMs"}) {
      json::value* range = object ? object->if_contains(key) : nullptr;
      if (!range || !range->is_int64() || range->get_int64() <= 0) continue;
      *range = std::to_string(range->get_int64());
      changed = true;
    }
  return changed;
}

bool renameDrive(json::object& stream) {
  json::object* drive = FindObject(stream, "xdriveSettings");
  if (!drive || FindText(*drive, "service") != "Google Drive") return false;
  (*drive)["service"] = "google-drive";
  return true;
}

// The core compares the path as written with the decoded one of a request, and takes only "ed" out of its
// query. With that, it encodes a space.
bool isReachable(std::string_view path) {
  const std::string bare = WithoutEarlyData(path);
  return bare.find_first_of("%#?") == bare.npos && (bare == path || !bare.contains(' '));
}

// Fails for a path, or the name of a service, that apps can't reach: they ask for it in a spelling that the
// core refuses, or don't take it.
Result<void> checkPath(const json::value& stream) {
  const std::string_view network = FindText(stream, "network");
  if (network == "ws" && !isReachable(FindText(At(stream, "wsSettings"), "path")))
    return FailAt(
        {"path"},
        "no app reaches a WebSocket path with \"%\" or \"#\", or with a query other than \"?ed=...\"");
  if (network == "httpupgrade" && !isReachable(FindText(At(stream, "httpupgradeSettings"), "path")))
    return FailAt({"path"}, "apps don't reach an HTTPUpgrade path with \"%\" or \"#\", or with a query");
  if (network == "grpc" && FindText(At(stream, "grpcSettings"), "serviceName").contains('%'))
    return FailAt({"serviceName"}, "apps don't reach a gRPC service with \"%\" in its name");
  return {};
}

bool hasTcpMasks(const json::value& stream) {
  const json::object* masks = FindObject(stream, "finalmask");
  const json::array* tcp = masks ? FindArray(*masks, "tcp") : nullptr;
  return tcp && !tcp->empty();
}

}  // namespace

bool NormalizeStreamSettings(json::value& stream) {
  json::object* members = stream.if_object();
  if (!members) return false;
  bool changed = renameMethod(*members);
  changed |= renameNetwork(*members);
  changed |= renameTransportSettings(*members);
  changed |= writeXhttpRangesAsText(*members);
  if (json::value* masks = members->if_contains("finalmask")) changed |= UpgradeLegacyXdns(*masks);
  changed |= renameDrive(*members);
  changed |= TellPublicKey(*members);
  return changed;
}

bool TellPublicKey(json::object& stream) {
  json::object* reality = FindObject(stream, "realitySettings");
  if (!reality) return false;
  const auto key = PublicKeyFromPrivate(FindText(*reality, "privateKey"), Base64::UrlUnpadded);
  if (!key || FindText(At(*reality, "settings"), "publicKey") == *key) return false;
  EnsureObject(*reality, "settings")["publicKey"] = *key;
  return true;
}

Result<void> ValidateStreamSettings(const json::value& stream) {
  if (FindText(stream, "security") == "reality" && hasTcpMasks(stream))
    return Fail(
        "Finalmask is not supported with REALITY security — it crashes Xray-core on the first connection "
        "(see XTLS/Xray-core#6453). Remove the finalmask configuration or switch security to tls/none.\n");
  if (IncompleteXmcMaskCount(stream) > 0)
    return Fail(
        "XMC finalmask requires at least one complete Minecraft profile — each needs a username (3-16 of A-Z "
        "a-z 0-9 _), a UUID, and both texture fields from Mojang's session server (XTLS/Xray-core#6487). "
        "Complete the profiles or remove the XMC mask.\n");
  TRY(checkPath(stream));
  TRY(CheckSalamanderPasswords(At(stream, "finalmask")));
  return ValidateXDriveStorage(stream);
}

Result<void> ValidateInboundTLSCertificates(std::string_view text) {
  if (Trim(text).empty()) return {};
  const auto stream = readStream(text);
  if (!stream) return Fail("Invalid inbound stream settings:  {}\n", stream.error().Text);
  if (!EqualIgnoringCase(FindText(*stream, "security"), "tls")) return {};
  const auto certificates = readCertificates(*stream);
  if (!certificates) return Fail("Invalid inbound TLS settings:  {}\n", certificates.error().Text);
  int number = 0;
  bool serves = false;
  for (const json::value& certificate : *certificates) {
    ++number;
    if (!isGiven(certificate, "certificateFile", "certificate"))
      return Fail(
          "TLS certificate {} is missing. Configure a certificate file path or certificate content before "
          "saving the inbound.",
          number);
    if (EqualIgnoringCase(FindText(certificate, "usage"), "verify")) continue;
    if (!isGiven(certificate, "keyFile", "key"))
      return Fail(
          "TLS certificate {} is missing its private key. Configure a private key file path or private key "
          "content before saving the inbound.",
          number);
    serves = true;
  }
  if (serves) return {};
  return Fail(
      "TLS requires a server certificate and private key. Configure an encipherment or issue certificate "
      "before saving the inbound.\n");
}
