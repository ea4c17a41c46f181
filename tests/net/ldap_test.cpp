#include "net/ldap.h"

#include <gmock/gmock.h>

#include "support/ldap_server.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* entries = R"(dn: uid=ann,dc=test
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
departmentNumber: CN=VPN,OU=Groups,DC=test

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

class LdapTest : public testing::Test {
 protected:
  const test::LdapServer slapd{entries};
  net::LdapServer server = slapd.Access();
};

TEST_F(LdapTest, ReadsTheFlagOfEachUser) {
  net::LdapFlags flags{.Attribute = "departmentNumber", .TruthyValues = {"true", "yes"}};
  using Users = net::LdapUsers;
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(),
            (Users{{"ann@test", true}, {"bob@test", false}, {"cy@test", false}}));
  flags.TruthyValues = {"cn=vpn, ou=groups, dc=test"};
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(),
            (Users{{"ann@test", false}, {"bob@test", true}, {"cy@test", false}}));
  flags.TruthyValues = {"true", "yes"};
  flags.Invert = true;
  server.UserFilter = "(cn=Ann)";
  server.UserAttr = "uid";
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(), (Users{{"ann", false}}));
  flags.Attribute.clear();  // the usual attribute, which nobody here has
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).value(), (Users{{"ann", true}}));
  flags.Invert = false;
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).error().Text,
            "no user has the attribute \"vless_enabled\"");
  server.UserFilter = "(cn=";
  EXPECT_EQ(net::FetchVlessFlags({}, server, flags).error().Text, "ldap search: bad search filter");
}

TEST(LdapPagesTest, ALongAnswerComesWholeOrNotAtAll) {
  std::string many;
  for (int i = 0; i < 1200; ++i)
    many += fmt::format("dn: cn={0},dc=test\nobjectClass: inetOrgPerson\nsn: x\nmail: {0}\n\n", i);
  const net::LdapFlags flags{.Attribute = "sn"};
  const test::LdapServer cutsPages(many, "size=500 size.prtotal=unlimited");
  EXPECT_EQ(net::FetchVlessFlags({}, cutsPages.Access(), flags).value().size(), 1200);
  const test::LdapServer givesLittle(many, "size=500 size.pr=40 size.prtotal=unlimited");
  EXPECT_EQ(net::FetchVlessFlags({}, givesLittle.Access(), flags).value().size(), 1200);
  const test::LdapServer forbidsPages(many, "size=2000 size.prtotal=disabled");
  EXPECT_EQ(net::FetchVlessFlags({}, forbidsPages.Access(), flags).value().size(), 1200);
  const test::LdapServer cutsAll(many, "700");
  EXPECT_EQ(net::FetchVlessFlags({}, cutsAll.Access(), flags).error().Text,
            "ldap search: size limit exceeded");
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
  server.Password = "";
  EXPECT_EQ(net::FetchVlessFlags({}, server, {}).error().Text, "ldap bind: the password is empty");
}

TEST_F(LdapTest, ChecksTheServersCertificate) {
  server.Port = slapd.TlsPort;
  server.UseTLS = true;
  server.UserAttr = "cn";
  const auto refused = net::CheckLogin({}, server, "Ann", "ann-password");
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().Text, "ldap connect: tls: failed to verify certificate: self-signed certificate");

  setenv("SSL_CERT_FILE", (slapd.Folder / "certificate.pem").c_str(),
         1);  // in place of the machine's authorities
  EXPECT_EQ(net::CheckLogin({}, server, "Ann", "ann-password").value_or(false), true);
  server.Host = "localhost";  // the same server under a name that its certificate lacks
  EXPECT_EQ(net::CheckLogin({}, server, "Ann", "ann-password").error().Text,
            "ldap connect: tls: failed to verify certificate: hostname mismatch");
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
