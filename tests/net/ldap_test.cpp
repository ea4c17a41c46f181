#include "net/ldap.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/files.h"
#include "net/certificates.h"
#include "net/dial.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* configuration = R"(
include /etc/ldap/schema/core.schema
include /etc/ldap/schema/cosine.schema
include /etc/ldap/schema/inetorgperson.schema
modulepath /usr/lib/ldap
moduleload back_mdb
TLSCertificateFile {0}/certificate.pem
TLSCertificateKeyFile {0}/key.pem
database mdb
suffix "dc=test"
rootdn "cn=admin,dc=test"
rootpw admin-password
directory {0}/data
access to attrs=userPassword by anonymous auth
access to * by dn.exact="cn=reader,dc=test" read
)";

constexpr const char* entries = R"(dn: dc=test
objectClass: dcObject
objectClass: organization
o: test

dn: cn=reader,dc=test
objectClass: person
sn: reader
userPassword: reader-password

dn: uid=ann,dc=test
objectClass: inetOrgPerson
cn: Ann
sn: x
uid: ann
mail: ann@test
mail: second@test
departmentNumber: yes
userPassword: ann-password

dn: uid=bob,dc=test
objectClass: inetOrgPerson
cn: Bob (the builder)*
sn: x
mail: bob@test
departmentNumber: Yes

dn: uid=cy,dc=test
objectClass: inetOrgPerson
cn: Cy
sn: same
mail: cy@test
userPassword: cy-password

dn: uid=dee,dc=test
objectClass: inetOrgPerson
cn: Dee
sn: same
userPassword: cy-password
)";

// An LDAP server in a temporary folder.
class LdapTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    char name[] = "/tmp/ldap_test_XXXXXX";
    folder = mkdtemp(name);
    std::filesystem::create_directory(folder + "/data");
    certificate = net::SelfSigned({"127.0.0.1"}).value();
    ASSERT_TRUE(WriteFile(folder + "/certificate.pem", certificate.CertificatePem));
    ASSERT_TRUE(WriteFile(folder + "/key.pem", certificate.KeyPem));
    ASSERT_TRUE(WriteFile(folder + "/slapd.conf", fmt::format(fmt::runtime(configuration), folder)));
    ASSERT_TRUE(WriteFile(folder + "/entries.ldif", entries));
    ASSERT_EQ(
        std::system(fmt::format("/usr/sbin/slapadd -f {0}/slapd.conf -l {0}/entries.ldif", folder).c_str()),
        0);
    port = freePort();
    tlsPort = freePort();
    const std::string urls = fmt::format("ldap://127.0.0.1:{} ldaps://127.0.0.1:{}", port, tlsPort);
    const std::string file = folder + "/slapd.conf";
    child = fork();
    if (child == 0) {
      execl("/usr/sbin/slapd", "slapd", "-d", "0", "-f", file.c_str(), "-h", urls.c_str(), nullptr);
      _exit(127);
    }
    const Context patience = Context().WithTimeout(10s);
    while (!net::Dial(patience, "127.0.0.1", tlsPort, net::Reach::Private))
      ASSERT_TRUE(patience.Sleep(10ms)) << "slapd did not start";
  }

  static void TearDownTestSuite() {
    if (child > 0) {
      kill(child, SIGTERM);
      waitpid(child, nullptr, 0);
    }
    std::filesystem::remove_all(folder);
  }

  static std::uint16_t freePort() {
    return test::SmallServer([](test::Peer&) {}).Port();
  }

  net::LdapServer server{.Host = "127.0.0.1",
                         .Port = port,
                         .BindDN = "cn=reader,dc=test",
                         .Password = "reader-password",
                         .BaseDN = "dc=test"};

  inline static std::string folder;
  inline static net::KeyPair certificate;
  inline static std::uint16_t port = 0, tlsPort = 0;
  inline static pid_t child = -1;
};

TEST_F(LdapTest, ReadsTheFlagOfEachUser) {
  net::LdapFlags flags{.Attribute = "departmentNumber", .TruthyValues = {"true", "yes"}};
  using Users = std::map<std::string, bool>;
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(),
            (Users{{"ann@test", true}, {"bob@test", false}, {"cy@test", false}}));
  flags.Invert = true;
  server.UserFilter = "(cn=Ann)";
  server.UserAttr = "uid";
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(), (Users{{"ann", false}}));
  flags.Attribute.clear();  // the usual attribute, which nobody here has
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(), (Users{{"ann", true}}));
  server.UserFilter = "(cn=";
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).error().Text, "ldap search: bad search filter");
}

TEST_F(LdapTest, ChecksPasswords) {
  server.UserAttr = "cn";
  const auto login = [&](const std::string& name, const std::string& password) {
    return net::CheckLogin({}, server, name, password).value();
  };
  EXPECT_TRUE(login("Ann", "ann-password"));
  EXPECT_FALSE(login("Ann", "cy-password"));
  EXPECT_FALSE(login("Ann", ""));
  EXPECT_FALSE(login("Nobody", "ann-password"));
  EXPECT_FALSE(login("*", "ann-password"));
  EXPECT_FALSE(login("Ann)(cn=*", "ann-password"));
  EXPECT_FALSE(login("Bob (the builder)*", "any"));  // has no password
  server.UserAttr = "sn";
  EXPECT_FALSE(login("same", "cy-password"));  // two entries

  server.Password = "wrong";
  EXPECT_EQ(net::CheckLogin({}, server, "Ann", "ann-password").error().Text,
            "ldap bind: invalid credentials");
}

TEST_F(LdapTest, ChecksTheServersCertificate) {
  server.Port = tlsPort;
  server.UseTLS = true;
  server.UserAttr = "cn";
  const auto refused = net::CheckLogin({}, server, "Ann", "ann-password");
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().Text, testing::StartsWith("ldap connect: "));

  setenv("SSL_CERT_FILE", (folder + "/certificate.pem").c_str(), 1);  // in place of the machine's authorities
  EXPECT_EQ(net::CheckLogin({}, server, "Ann", "ann-password").value_or(false), true);
  server.Host = "localhost";  // the same server under a name that its certificate lacks
  EXPECT_FALSE(net::CheckLogin({}, server, "Ann", "ann-password"));
  unsetenv("SSL_CERT_FILE");

  server.InsecureSkipVerify = true;
  EXPECT_TRUE(net::CheckLogin({}, server, "Ann", "ann-password").value());
}

TEST_F(LdapTest, EndsWithItsCallerWhenTheServerIsSilent) {
  for (const bool tls : {false, true}) {
    const Context caller = Context().WithCancel();
    test::SmallServer silent([&](test::Peer& peer) {
      peer.Read(5);
      caller.Cancel();
      peer.Read(1 << 20);
    });
    server.Port = silent.Port();
    server.UseTLS = tls;
    EXPECT_EQ(net::FetchVlessFlags(caller, server, {}).error().Text, "context canceled");
  }
}

}  // namespace
