// Generates values for the inbound forms: ids, keys and certificate pins.
#include "api/routes/tables.h"
#include "base/random.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "host/cert_pins.h"
#include "host/keys.h"
#include "net/address_guard.h"
#include "net/certificates.h"
#include "wiring/changes.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr JsonShape pins = {.Example =
                                R"(["9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08"])"};

host::KeyGenerator keysFor(const Services& panel, const web::Request& request) {
  return {panel.Storage.Environment, request.Caller};
}

// For failures whose message is in no catalogue.
template <class T>
Answer orSaying(Result<T> result, const char* failed,
                std::source_location where = std::source_location::current()) {
  if (!result) return Answer(result.error(), where).Saying(failed);
  if constexpr (requires { T::Fields(); }) return *result;
  else return json::value_from(*result);
}

Answer getNewUUID(const Services&, web::Request&) { return json::object{{"uuid", NewUuid()}}; }

Answer getNewX25519Cert(const Services&, web::Request&) {
  const auto [secret, open] = GenerateWireguardKeypair(Base64::UrlUnpadded);
  return json::object{{"privateKey", secret}, {"publicKey", open}};
}

// Apps don't check its name, so one that no certificate can have does no harm.
Answer getNewTlsCert(const Services&, web::Request& request) {
  const std::string host = net::NormalizeHost(request.Query("host")).value_or("localhost");
  const auto [certificate, key] = TRY(net::SelfSigned({host}));
  const std::string pin = TRY(net::CertificateSha256(certificate));
  return json::object{{"certificate", Trim(certificate)}, {"key", Trim(key)}, {"sha256", pin}};
}

Answer getNewmldsa65(const Services& panel, web::Request& request) {
  return TRY(keysFor(panel, request).GetNewmldsa65());
}

Answer getNewmlkem768(const Services& panel, web::Request& request) {
  return orSaying(keysFor(panel, request).GetNewmlkem768(), "Failed to generate mlkem768 keys");
}

Answer getNewVlessEnc(const Services& panel, web::Request& request) {
  return TRY(keysFor(panel, request).GetNewVlessEnc());
}

struct EchForm {
  std::string Sni;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&EchForm::Sni>("sni")};
    return fields;
  }
};

Answer getNewEchCert(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<EchForm>(request));
  return orSaying(keysFor(panel, request).GetNewEchCert(form.Sni), "get ech certificate");
}

struct CertForm {
  std::string CertFile;
  std::string CertContent;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&CertForm::CertFile>("certFile"),
                                       Key<&CertForm::CertContent>("certContent")};
    return fields;
  }
};

Answer getCertHash(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<CertForm>(request));
  return orSaying(
      host::GetCertHash(panel.Storage.Database, panel.Storage.Settings, form.CertFile, form.CertContent),
      "get cert hash");
}

// Null where there is none, as while its file is yet to be made.
Answer getCertificate(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<CertForm>(request));
  const std::string file = Trim(form.CertFile);
  const auto certificate = panel.Changes.Certificates.Find(file.empty() ? form.CertContent : file);
  if (!certificate) return json::value(nullptr);
  return *certificate;
}

struct RemoteCertForm {
  std::string Server;
  RawJson AllowPrivate;  // only "true" allows it

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&RemoteCertForm::Server>("server"),
                                       Key<&RemoteCertForm::AllowPrivate>("allowPrivate")};
    return fields;
  }
};

Answer getRemoteCertHash(const Services&, web::Request& request) {
  const auto form = TRY(ReadBody<RemoteCertForm>(request));
  const net::Reach reach = form.AllowPrivate.Text == "true" ? net::Reach::Private : net::Reach::Public;
  Answer answer =
      orSaying(host::GetRemoteCertHash(request.Caller, form.Server, reach), "get remote cert hash");
  if (!answer.Value && answer.Value.error().Is(net::PrivateAddress))
    answer.Beside = {R"({"privateTarget":true})"};  // the page then offers to allow it
  return answer;
}

constexpr Route serverKeyRoutes[] = {
    {.Method = "GET",
     .Pattern = "/server/getNewUUID",
     .Handler = getNewUUID,
     .Summary = "Draw a UUID",
     .Reply = {.Example = R"({"uuid": "3f2b8c1e-7d4a-4e6b-9a55-0c1d2e3f4a5b"})"},
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getNewX25519Cert",
     .Handler = getNewX25519Cert,
     .Summary = "Make a pair of X25519 keys, as REALITY needs it",
     .Reply = {.Example = R"({"privateKey": "qM9z...", "publicKey": "R3hV..."})"},
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getNewTlsCert",
     .Handler = getNewTlsCert,
     .Summary = "Make a key and a self-signed certificate for a host name or an address",
     .Reply = {.Example =
                   R"({"certificate": "-----BEGIN CERTIFICATE...", "key": "-----BEGIN EC...",)"
                   R"( "sha256": "9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08"})"},
     .Query = "host",
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getNewmldsa65",
     .Handler = getNewmldsa65,
     .Failed = "pages.inbounds.toasts.getNewmldsa65Error",
     .Summary = "Make a pair of ML-DSA-65 keys",
     .Reply = Shape<host::MLDSA65Response>(),
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getNewmlkem768",
     .Handler = getNewmlkem768,
     .Summary = "Make a pair of ML-KEM-768 keys",
     .Reply = Shape<host::MLKEM768Response>(),
     .IsSecret = true},
    {.Method = "GET",
     .Pattern = "/server/getNewVlessEnc",
     .Handler = getNewVlessEnc,
     .Failed = "pages.inbounds.toasts.getNewVlessEncError",
     .Summary = "Make keys for each way to encrypt VLESS",
     .Reply = Shape<host::VlessEncResponse>(),
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/server/getNewEchCert",
     .Handler = getNewEchCert,
     .Summary = "Make the keys and the configuration of ECH for a server name",
     .Body = Shape<EchForm>(),
     .Reply = Shape<host::EchResponse>(),
     .IsSecret = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/getCertHash",
     .Handler = getCertHash,
     .Summary = "The pins of the certificates in a text, or in a file that an inbound or the panel uses",
     .Body = Shape<CertForm>(),
     .Reply = pins,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/certificate",
     .Handler = getCertificate,
     .Summary =
         "What a certificate tells clients: its names, its end, and whether an authority vouches for it",
     .Body = Shape<CertForm>(),
     .Reply = Shape<net::ServedCertificate>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/getRemoteCertHash",
     .Handler = getRemoteCertHash,
     .Summary = "The pin of the certificate that a server shows",
     .Body = {.Example = R"({"server": "example.org:443", "allowPrivate": false})"},
     .Reply = pins,
     .ChangesNothing = true},
};

}  // namespace

std::span<const Route> ServerKeyRoutes() { return serverKeyRoutes; }

}  // namespace api
