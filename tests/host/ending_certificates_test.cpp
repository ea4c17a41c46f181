#include "host/ending_certificates.h"

#include <gmock/gmock.h>

#include "base/time/time_zone.h"
#include "db/record.h"
#include "model/inbounds/certificates.h"
#include "net/certificates.h"
#include "support/store_fixture.h"

namespace {

constexpr UnixMs day = 24 * 3'600'000;

class EndingCertificatesTest : public test::StoreTest {
 protected:
  static net::ServedCertificate make(const std::string& name, UnixMs begins) {
    const net::KeyPair pair = net::SelfSigned({name}, begins).value();
    auto certificate = net::ServedCertificates(SystemClock).Find(pair.CertificatePem).value();
    certificate.IsTrusted = true;
    return certificate;
  }
  void add(const std::string& tag, const net::ServedCertificate& certificate, Inbound inbound) {
    inbound.Tag = tag;
    SetCertificates(inbound, {certificate}, 0);
    ASSERT_TRUE(db::Insert(Database(), inbound));
  }
};

TEST_P(EndingCertificatesTest, AreToldOfAllServersInTime) {
  const UnixMs begin = 1'700'000'000'000;
  const net::ServedCertificate one = make("a.example", begin), other = make("b.example", begin + 3 * day);
  net::ServedCertificate olderNodes = other;
  olderNodes.RenewBy = 0;
  olderNodes.Sha256 = "another";
  net::ServedCertificate own = one;  // apps know it by its hash
  own.IsTrusted = false;
  add("web", one, {.Enable = true});
  add("far", one, {.Enable = true, .NodeID = 1});
  add("off", other, {.Enable = false});
  add("own", own, {.Enable = true});
  add("older", olderNodes, {.Enable = true, .NodeID = 2});

  const auto troublesAt = [&](UnixMs now) {
    auto troubles =
        host::FindEndingCertificates(Database(), {{"panel", other}, {"subscriptions", std::nullopt}}, now);
    return std::pair(troubles[host::Part::EndedCertificate], troubles[host::Part::EndingCertificate]);
  };
  const std::string ofInbounds = fmt::format(R"(inbound "web", inbound "far": a.example, {})",
                                             FormatRfc3339(one.NotAfter, TimeZone::Utc()));
  const std::string moment = FormatRfc3339(other.NotAfter, TimeZone::Utc());
  EXPECT_EQ(troublesAt(one.NotAfter - 15 * day), std::pair(std::string(), std::string()));
  EXPECT_EQ(troublesAt(one.NotAfter - 14 * day), std::pair(std::string(), ofInbounds));
  EXPECT_EQ(troublesAt(one.NotAfter), std::pair(ofInbounds, "panel: b.example, " + moment));
  const auto [ended, ending] = troublesAt(other.NotAfter);
  EXPECT_THAT(ended, testing::HasSubstr("inbound \"older\": b.example, " + moment));
  EXPECT_EQ(ending, "");
}

TEST_ON_BOTH_ENGINES(EndingCertificatesTest);

}  // namespace
