/*
 * Runs a real slapd with its own folder, certificate and ports. The constructor writes the files,
 * fills the database with slapadd, then starts the server and waits until it accepts connections.
 * Access returns the account that the configuration lets read.
 */
#include "support/ldap_server.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "net/certificates.h"
#include "net/dial.h"

namespace test {
namespace {

using namespace std::chrono_literals;

// {0} becomes the folder and {1} the size limit. slapd applies the first access rule that fits, so
// userPassword serves only to log in and not even the reader sees it.
constexpr const char* configuration = R"(
include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/inetorgperson.schema
modulepath /usr/lib/ldap
moduleload back_mdb
TLSCertificateFile {0}/certificate.pem
TLSCertificateKeyFile {0}/key.pem
sizelimit {1}
database mdb
suffix "dc=test"
rootdn "cn=admin,dc=test"
rootpw admin-password
directory {0}/data
access to attrs=userPassword by anonymous auth
access to * by dn.exact="cn=reader,dc=test" read
)";

// The suffix entry comes first, as entries need their parent. The blank line at the end separates
// the caller's entries, which are appended directly.
constexpr const char* firstEntries = R"(dn: dc=test
objectClass: dcObject
objectClass: organization
o: test

dn: cn=reader,dc=test
objectClass: person
sn: reader
userPassword: reader-password

)";

}  // namespace

LdapServer::LdapServer(const std::string& entries, const std::string& sizeLimit) {
  const std::string file = Folder / "slapd.conf";
  const net::KeyPair certificate = net::SelfSigned({"127.0.0.1"}).value();
  // The mdb backend doesn't create its directory, so it must exist before slapadd runs.
  EXPECT_TRUE(MakeFolder(Folder / "data"));
  EXPECT_TRUE(WriteFile(Folder / "certificate.pem", certificate.CertificatePem));
  EXPECT_TRUE(WriteFile(Folder / "key.pem", certificate.KeyPem));
  EXPECT_TRUE(WriteFile(file, fmt::format(fmt::runtime(configuration), Folder.Path(), sizeLimit)));
  // slapadd writes the database files directly, so it has to finish before slapd opens them.
  const Command fill{
      .Program = "/usr/sbin/slapadd", .Arguments = {"-q", "-f", file}, .Input = firstEntries + entries};
  if (const Finished filled = RunCommand({}, fill).value(); filled.Status != 0)
    throw std::runtime_error("slapadd: " + filled.Errors);

  const std::string urls = fmt::format("ldap://127.0.0.1:{} ldaps://127.0.0.1:{}", Port, TlsPort);
  // With "-d" slapd stays in the foreground, so the process started here remains the server
  // itself.
  const Command serve{.Program = "/usr/sbin/slapd", .Arguments = {"-d", "0", "-f", file, "-h", urls}};
  process_ = ChildProcess::Start(serve, {.Line = [](auto) {}, .Ended = [](const auto&) {}}).value();
  const Context patience = Context().WithTimeout(30s);
  // Tries every 10 ms until the TLS port accepts a connection, and throws after 30 seconds.
  while (!net::Dial(patience, "127.0.0.1", static_cast<std::uint16_t>(TlsPort), net::Reach::Private))
    if (!patience.Sleep(10ms)) throw std::runtime_error("slapd did not start");
}

net::LdapServer LdapServer::Access() const {
  return {.Host = "127.0.0.1",
          .Port = Port,
          .BindDN = "cn=reader,dc=test",
          .Password = "reader-password",
          .BaseDN = "dc=test"};
}

}  // namespace test
