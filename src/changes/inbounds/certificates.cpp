/*
 * Collects an inbound's certificates in one JSON form, whether they come from TUIC settings or
 * from TLS stream settings, and answers questions about that list. The checks load each
 * certificate with its key and let the net library compare them. The functions about what clients
 * see work on a reduced list of paths or PEM texts instead. Nothing is kept between calls, except
 * what the ServedCertificates passed in by the caller may hold.
 */
#include "changes/inbounds/certificates.h"

#include <unistd.h>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/protocols/tuic.h"
#include "net/certificates.h"

namespace changes {
namespace {

// A TUIC server has one, and tells a path from the text itself by what it holds.
json::array certificatesOfTuic(const Inbound& inbound) {
  const auto server = TuicServerOf(SettingsWithoutClients(inbound.Settings.Text));
  if (!server) return {};
  json::object certificate;
  // Gives TUIC the member names of TLS settings, so that the other functions need not tell them
  // apart: a PEM text goes to "certificate" or "key" as an array of one, and a path to
  // "certificateFile" or "keyFile". No "usage" is set, so the pair counts as having a key and as
  // shown.
  for (const auto& [name, source] :
       {std::pair("certificate", &server->Certificate), {"key", &server->PrivateKey}})
    if (source->contains("-----BEGIN ")) certificate[name] = json::array{*source};
    else certificate[fmt::format("{}File", name)] = *source;
  return {certificate};
}

json::array certificatesOf(const Inbound& inbound) {
  if (inbound.Protocol == "tuic") return certificatesOfTuic(inbound);
  // Stream settings that don't parse become null, which has no "security", and so end as an empty
  // list rather than an error.
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  if (!EqualIgnoringCase(FindText(stream, "security"), "tls")) return {};
  const auto certificates = Elements(At(stream, "tlsSettings"), "certificates");
  return json::array(certificates.begin(), certificates.end());
}

// A path wins over inline lines if both are given. The lines are joined into one PEM text, and
// only a path can make this fail.
Result<std::string> pemOf(const json::value& certificate, std::string_view file, std::string_view lines) {
  const std::string path(FindText(certificate, file));
  if (path.empty()) return Join(TextsOf(At(certificate, lines)), "\n");
  std::string text = TRY(ReadFile(path));
  // The core finds no PEM block behind the byte order mark that some editors write.
  if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, text.find('\n'));
  return text;
}

// Compares paths and inline texts as they are written, not what the files hold. A file that was
// replaced under the same path still makes the same pair.
bool isSamePair(const json::value& one, const json::value& other) {
  constexpr std::string_view sources[] = {"certificateFile", "certificate", "keyFile", "key"};
  return std::ranges::all_of(sources, [&](std::string_view key) { return At(one, key) == At(other, key); });
}

// Tells a pair that doesn't match from a file that couldn't be read, since TryCertificates rejects
// the first and lets the second pass.
constexpr ErrorKind mismatch;

Result<void> tryPair(const json::value& certificate) {
  const std::string chain = TRY(pemOf(certificate, "certificateFile", "certificate"));
  const std::string key = TRY(pemOf(certificate, "keyFile", "key"));
  if (const auto match = net::CheckMatch({chain, key}); !match)
    return FailAs(mismatch, "{}", match.error().Text);
  return {};
}

// Certificates with usage "verify" are exempt from the pair checks; a missing usage means that a
// key is expected.
bool hasKey(const json::value& certificate) {
  return !EqualIgnoringCase(FindText(certificate, "usage"), "verify");
}

// Whether clients see the certificate in a handshake. Those for another usage are not the server's own.
bool isShown(const json::value& certificate) {
  const std::string_view usage = FindText(certificate, "usage");
  return usage.empty() || EqualIgnoringCase(usage, "encipherment");
}

// Returns the paths or PEM texts.
std::vector<std::string> sourcesOf(const Inbound& inbound) {
  std::vector<std::string> sources;
  for (const json::value& certificate : certificatesOf(inbound)) {
    if (!isShown(certificate)) continue;
    const std::string_view file = FindText(certificate, "certificateFile");
    sources.push_back(file.empty() ? Join(TextsOf(At(certificate, "certificate")), "\n") : std::string(file));
  }
  return sources;
}

}  // namespace

Result<void> TryCertificates(const Inbound& inbound, const Inbound* before) {
  if (inbound.NodeID || !IsServedByCore(inbound.Protocol)) return {};
  const json::array earlier = before ? certificatesOf(*before) : json::array();
  int number = 0;
  for (const json::value& certificate : certificatesOf(inbound)) {
    // Counts skipped certificates too, so the number in the error is the position in the list,
    // from 1. If the first is unchanged and the second is wrong, the error names certificate 2.
    ++number;
    const auto isSame = [&](const json::value& other) { return isSamePair(certificate, other); };
    if (!hasKey(certificate) || std::ranges::any_of(earlier, isSame)) continue;
    if (const auto usable = tryPair(certificate); !usable && usable.error().Is(mismatch))
      return Fail("TLS certificate {} can't be used with its private key: {}", number, usable.error().Text);
  }
  return {};
}

// Stricter than TryCertificates: a file that can't be read fails as well, and neither earlier
// certificates nor inbounds of nodes are exempt.
Result<void> CheckRenewedCertificates(const Inbound& inbound) {
  for (const json::value& certificate : certificatesOf(inbound))
    if (hasKey(certificate)) TRY(tryPair(certificate));
  return {};
}

// Asks with the rights of this process. Inline texts have no path and pass, as does an inbound
// without certificates, while the files of "verify" certificates are checked like the others.
bool HasReadableCertificates(const Inbound& inbound) {
  for (const json::value& certificate : certificatesOf(inbound))
    for (const char* file : {"certificateFile", "keyFile"})
      if (const std::string path(FindText(certificate, file));
          !path.empty() && ::access(path.c_str(), R_OK) != 0)
        return false;
  return true;
}

bool ReadsCertificatesOnce(const Inbound& inbound) {
  return std::ranges::any_of(certificatesOf(inbound), [](const json::value& certificate) {
    return At(certificate, "oneTimeLoading") == json::value(true);
  });
}

// Order counts: the same two paths listed the other way round are not the same.
bool NameSameCertificates(const Inbound& one, const Inbound& other) {
  return sourcesOf(one) == sourcesOf(other);
}

std::vector<net::ServedCertificate> ReadCertificates(const Inbound& inbound, net::ServedCertificates& files) {
  std::vector<net::ServedCertificate> shown;
  for (const std::string& source : sourcesOf(inbound)) {
    // A source without a line break is taken for a path. On a node's inbound it must not be looked
    // up here, where the same path could lead to an unrelated file.
    const bool isElsewhere = inbound.NodeID && !source.contains('\n');
    if (auto certificate = isElsewhere ? std::nullopt : files.Find(source))
      shown.push_back(*std::move(certificate));
  }
  return shown;
}

}  // namespace changes
