// Tells which certificates end soon, or have ended.
#pragma once

#include "db/handle.h"
#include "host/status.h"
#include "net/served_certificates.h"

namespace host {

// A certificate beside those of the inbounds.
struct ShownCertificate {
  std::string Server;  // which shows it, such as "panel"
  std::optional<net::ServedCertificate> Certificate;  // nullopt if it has none
};

// Returns EndedCertificate and EndingCertificate, each with a line for each certificate that names who shows
// it. Those of the inbounds are read from the database, for nodes as they were last reported. As their rows
// hold all clients, that may take a tenth of a second.
Troubles FindEndingCertificates(db::Handle& database, const std::vector<ShownCertificate>& others,
                                UnixMs now);

}  // namespace host
