#include "changes/inbounds/certificates.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/inbounds/settings.h"
#include "model/protocols/tuic.h"
#include "net/certificates.h"

namespace changes {
namespace {

json::array certificatesOf(const Inbound& inbound) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  if (!EqualIgnoringCase(FindText(stream, "security"), "tls")) return {};
  const auto certificates = Elements(At(stream, "tlsSettings"), "certificates");
  return json::array(certificates.begin(), certificates.end());
}

// Returns nullopt if the named file can't be read. Reading a device or a pipe might never end.
std::optional<std::string> pemOf(const json::value& certificate, std::string_view file,
                                 std::string_view lines) {
  const std::string path(FindText(certificate, file));
  if (path.empty()) return Join(TextsOf(At(certificate, lines)), "\n");
  std::error_code unknown;
  if (!std::filesystem::is_regular_file(path, unknown)) return std::nullopt;
  Result<std::string> text = ReadFile(path);
  if (!text) return std::nullopt;
  // The core finds no PEM block behind the byte order mark that some editors write.
  if (text->starts_with("\xEF\xBB\xBF")) text->erase(0, text->find('\n'));
  return *std::move(text);
}

bool isSamePair(const json::value& one, const json::value& other) {
  constexpr std::string_view sources[] = {"certificateFile", "certificate", "keyFile", "key"};
  return std::ranges::all_of(sources, [&](std::string_view key) { return At(one, key) == At(other, key); });
}

Result<void> tryPair(const json::value& certificate) {
  const auto chain = pemOf(certificate, "certificateFile", "certificate");
  const auto key = pemOf(certificate, "keyFile", "key");
  return chain && key ? net::CheckMatch({*chain, *key}) : Result<void>();
}

// Whether clients see the certificate in a handshake. Those for another usage are not the server's own.
bool isShown(const json::value& certificate) {
  const std::string_view usage = FindText(certificate, "usage");
  return usage.empty() || EqualIgnoringCase(usage, "encipherment");
}

// Returns the paths or PEM texts.
std::vector<std::string> sourcesOf(const Inbound& inbound) {
  if (inbound.Protocol == "tuic") {
    const auto server = TuicServerOf(SettingsWithoutClients(inbound.Settings.Text));
    return {server ? server->Certificate : ""};
  }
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
  if (inbound.NodeID) return {};
  const json::array earlier = before ? certificatesOf(*before) : json::array();
  int number = 0;
  for (const json::value& certificate : certificatesOf(inbound)) {
    ++number;
    const auto isSame = [&](const json::value& other) { return isSamePair(certificate, other); };
    if (EqualIgnoringCase(FindText(certificate, "usage"), "verify") || std::ranges::any_of(earlier, isSame))
      continue;
    if (const auto usable = tryPair(certificate); !usable)
      return Fail("TLS certificate {} can't be used with its private key: {}", number, usable.error().Text);
  }
  return {};
}

std::vector<net::ServedCertificate> ReadCertificates(const Inbound& inbound, net::ServedCertificates& files) {
  std::vector<net::ServedCertificate> shown;
  for (const std::string& source : sourcesOf(inbound)) {
    const bool isElsewhere = inbound.NodeID && !source.contains('\n');
    if (auto certificate = isElsewhere ? std::nullopt : files.Find(source))
      shown.push_back(*std::move(certificate));
  }
  return shown;
}

}  // namespace changes
