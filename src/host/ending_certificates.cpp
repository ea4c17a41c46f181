#include "host/ending_certificates.h"

#include "base/text/text.h"
#include "base/time/time_zone.h"
#include "model/inbounds/certificates.h"
#include "store/inbounds/rows.h"

namespace host {
namespace {

// Nodes of earlier versions don't tell when to renew.
UnixMs renewalOf(const net::ServedCertificate& certificate) {
  return certificate.RenewBy ? certificate.RenewBy : certificate.NotAfter;
}

// The pages find the inbounds by these words, and show the moment in the operator's calendar.
std::string lineOf(const net::ServedCertificate& certificate, const std::vector<std::string>& servers) {
  const std::string name = certificate.Names.empty() ? "" : certificate.Names.front() + ", ";
  return fmt::format("{}: {}{}", Join(servers, ", "), name,
                     FormatRfc3339(certificate.NotAfter, TimeZone::Utc()));
}

}  // namespace

void TellEndingCertificates(Troubles& troubles, db::Handle& database,
                            const std::vector<ShownCertificate>& others, UnixMs now) {
  std::map<std::string, std::pair<net::ServedCertificate, std::vector<std::string>>> ending;  // by hash
  const auto note = [&](const std::string& server, const net::ServedCertificate& certificate) {
    if (renewalOf(certificate) > now) return;
    auto& [known, servers] = ending[certificate.Sha256];
    known = certificate;
    servers.push_back(server);
  };
  // The database tells its own troubles.
  for (const Inbound& inbound : store::GetShownCertificates(database).value_or(std::vector<Inbound>()))
    for (const net::ServedCertificate& certificate : CertificatesOf(inbound))
      note(fmt::format("inbound {}", Quoted(inbound.Tag)), certificate);
  for (const auto& [server, certificate] : others)
    if (certificate) note(server, *certificate);

  std::vector<std::string> ended, soon;
  for (const auto& [hash, one] : ending)
    (one.first.NotAfter <= now ? ended : soon).push_back(lineOf(one.first, one.second));
  troubles[Part::EndedCertificate] = Join(ended, "\n");
  troubles[Part::EndingCertificate] = Join(soon, "\n");
}

}  // namespace host
