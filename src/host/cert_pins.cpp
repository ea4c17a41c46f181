/*
 * Computes the SHA-256 pins of certificates from a file, from given text or from a running TLS
 * server. GetCertHash reads a file only if its path is among those collected from the panel's
 * settings and the inbounds' stream settings, and hashes file and text alike through pinsOf.
 * GetRemoteCertHash parses the address, dials, shakes hands and hashes the first certificate of
 * the chain.
 */
#include "host/cert_pins.h"

#include <filesystem>

#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/certificates.h"
#include "net/client_stream.h"
#include "store/inbounds/rows.h"

namespace host {
namespace {

using namespace std::chrono_literals;

// Each step has a limit of its own, so fetching a remote pin may take up to 25 s in all.
constexpr auto dialTime = 10s;
constexpr auto handshakeTime = 15s;

// Descends into arrays and objects at any depth, so the key is found wherever a stream's settings
// hold it.
void collectCertFiles(const json::value& value, std::vector<std::string>& files) {
  if (const json::array* list = value.if_array())
    for (const json::value& element : *list) collectCertFiles(element, files);
  if (const json::object* object = value.if_object()) {
    files.push_back(Trim(FindText(*object, "certificateFile")));
    for (const auto& member : *object) collectCertFiles(member.value(), files);
  }
}

Result<std::vector<std::string>> knownCertFiles(db::Handle& handle, const store::Settings& settings) {
  std::vector<std::string> files{Trim(settings.Get<&AllSetting::WebCertFile>().value_or(""))};
  // Settings that aren't valid JSON count as null and add no files, so they don't keep the other
  // inbounds' certificates from being found.
  for (const std::string& stream : TRY(store::GetAllStreamSettings(handle)))
    collectCertFiles(ParseJson(stream).value_or(json::value()), files);
  // Drops what was collected from blank or unset settings.
  std::erase(files, "");
  return files;
}

// Returns the stored path, because the requested one may lead elsewhere through a symbolic link.
Result<std::string> resolveKnownCertFile(const std::vector<std::string>& known, const std::string& asked) {
  const auto cleaned = [](const std::string& path) { return std::filesystem::path(path).lexically_normal(); };
  // Both sides are normalized by their text alone, without a look at the disk:
  // "/etc/ssl/../ssl/a.pem" finds a stored "/etc/ssl/a.pem".
  const auto found = std::ranges::find(known, cleaned(asked), cleaned);
  if (found == known.end())
    return Fail("certificate file is not referenced by any inbound or panel setting\n");
  return *found;
}

Result<std::vector<std::string>> pinsOf(std::string_view bytes) {
  // PEM is recognized by its "BEGIN" line, and anything else is parsed as DER.
  const bool isPem = bytes.contains("BEGIN");
  auto certificates = isPem ? net::ReadPemCertificates(bytes) : net::ReadDerCertificates(bytes);
  if (!certificates)
    return Fail("unable to {}: {}\n", isPem ? "decode certificate" : "parse certificates",
                certificates.error().Text);
  if (certificates->empty()) return Fail("no certificates found\n");
  std::vector<std::string> pins;
  for (const std::string& certificate : *certificates) pins.push_back(Sha256Hex(certificate));
  return pins;
}

struct Endpoint {
  std::string Host;
  std::string Port = "443";

  std::string Text() const { return Bracketed(Host) + ":" + Port; }
};

Endpoint endpointOf(const std::string& server) {
  if (const auto given = SplitHostPort(server))
    return {.Host = std::string(given->Host), .Port = std::string(given->Port)};
  // Without a port the default stays: "[2001:db8::1]" becomes the host 2001:db8::1 with port 443.
  return {.Host = std::string(WithoutBrackets(server))};
}

Result<Descriptor> dial(const Context& context, const Endpoint& endpoint, net::Reach reach) {
  // A port that isn't a number becomes 0 and fails the range check like "0" or "70000". The check
  // also keeps the cast below from losing digits.
  const std::int64_t port = ParseInteger(endpoint.Port).value_or(0);
  if (port < 1 || port > 65535) return Fail("invalid port {}", Quoted(endpoint.Port));
  return net::Dial(context.WithTimeout(dialTime), endpoint.Host, static_cast<std::uint16_t>(port), reach);
}

}  // namespace

Result<std::vector<std::string>> GetCertHash(db::Handle& handle, const store::Settings& settings,
                                             const std::string& file, const std::string& text) {
  if (const std::string asked = Trim(file); !asked.empty()) {
    const std::string path = TRY(resolveKnownCertFile(TRY(knownCertFiles(handle, settings)), asked));
    return pinsOf(TRY(ReadFile(path)));
  }
  if (Trim(text).empty()) return Fail("no certificate provided\n");
  return pinsOf(text);
}

Result<std::vector<std::string>> GetRemoteCertHash(const Context& context, const std::string& server,
                                                   net::Reach reach) {
  if (Trim(server).empty()) return Fail("no server provided\n");
  const Endpoint endpoint = endpointOf(Trim(server));
  auto socket = TRY(Wrap(dial(context, endpoint, reach), "failed to dial {}", endpoint.Text()));
  // Servers with a self-signed certificate need a pin as well, so any certificate will do. The
  // session serves only to read its chain.
  const net::TlsOffer offer{.Host = endpoint.Host, .Protocols = {"h2", "http/1.1"}, .AnyCertificate = true};
  const auto session =
      TRY(Wrap(net::ClientStream(std::move(socket)).StartTls(context.WithTimeout(handshakeTime), offer),
               "tls handshake with {} failed", endpoint.Host));
  if (session.Chain.empty()) return Fail("no certificate returned by {}\n", endpoint.Host);
  // A TLS server sends its own certificate first and its issuers after it, so there is just one
  // pin.
  return std::vector{Sha256Hex(session.Chain.front())};
}

}  // namespace host
