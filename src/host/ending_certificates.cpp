#include "host/ending_certificates.h"

#include "base/text/text.h"
#include "base/time/time_zone.h"
#include "model/inbounds/certificates.h"
#include "store/inbounds/rows.h"

namespace host {
namespace {

struct Ending {
  net::ServedCertificate Certificate;
  std::vector<std::string> Servers;
};

bool isInbound(const std::string& server) { return server.starts_with("inbound "); }

// Nodes of earlier versions don't tell when to renew.
UnixMs renewalOf(const net::ServedCertificate& certificate) {
  return certificate.RenewBy ? certificate.RenewBy : certificate.NotAfter;
}

// The pages find the inbounds by these words, and show the moment in the operator's calendar.
std::string lineOf(const Ending& ending) {
  const auto& [certificate, servers] = ending;
  const std::string name = certificate.Names.empty() ? "" : certificate.Names.front() + ", ";
  return fmt::format("{}: {}{}", Join(servers, ", "), name,
                     FormatRfc3339(certificate.NotAfter, TimeZone::Utc()));
}

}  // namespace

Troubles FindEndingCertificates(db::Handle& database, const std::vector<ShownCertificate>& others,
                                UnixMs now) {
  std::vector<Ending> all;
  const auto note = [&](const std::string& server, const net::ServedCertificate& certificate) {
    if (renewalOf(certificate) > now) return;
    // Inbounds have a line of their own, also where the panel shows the same certificate.
    const auto belongs = [&](const Ending& one) {
      return one.Certificate.Sha256 == certificate.Sha256 &&
             isInbound(one.Servers.front()) == isInbound(server);
    };
    if (const auto known = std::ranges::find_if(all, belongs); known != all.end())
      known->Servers.push_back(server);
    else all.push_back({certificate, {server}});
  };
  // Apps know an inbound's own certificate by its hash, so its end cuts nobody off. The database tells its
  // own troubles.
  for (const Inbound& inbound : store::GetShownCertificates(database).value_or(std::vector<Inbound>()))
    for (const net::ServedCertificate& certificate : CertificatesOf(inbound))
      if (certificate.IsTrusted) note(fmt::format("inbound {}", Quoted(inbound.Tag)), certificate);
  for (const auto& [server, certificate] : others)
    if (certificate) note(server, *certificate);

  std::vector<std::string> ended, soon;
  for (const Ending& one : all) (one.Certificate.NotAfter <= now ? ended : soon).push_back(lineOf(one));
  return {{Part::EndedCertificate, Join(ended, "\n")}, {Part::EndingCertificate, Join(soon, "\n")}};
}

}  // namespace host
