// A real slapd on loopback, which ends with this object.
#pragma once

#include "base/process/child_process.h"
#include "net/ldap.h"
#include "support/ports.h"
#include "support/temporary_folder.h"

namespace test {

class LdapServer {
 public:
  // `entries` is LDIF below "dc=test". There is also the person "cn=reader,dc=test", who may read all.
  // `sizeLimit` is the setting "sizelimit". The default cuts answers at 500 entries, paged or not.
  explicit LdapServer(const std::string& entries, const std::string& sizeLimit = "500");

  // Returns how the reader connects, without TLS.
  net::LdapServer Access() const;

  const std::int64_t Port = FreePort();
  const std::int64_t TlsPort = FreePort();
  const TemporaryFolder Folder;  // holds its certificate for 127.0.0.1 as "certificate.pem"

 private:
  std::unique_ptr<ChildProcess> process_;
};

}  // namespace test
