// Certificates of inbounds that are renewed in place.
#include <filesystem>

#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "core/program/process.h"
#include "model/inbounds/certificates.h"
#include "net/certificates.h"
#include "support/trusted_certificate.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A certificate for three names. Each `first` makes another subject, without which OpenSSL takes one
// authority for another.
net::KeyPair pairOf(const char* first, UnixMs begins = SystemClock()) {
  std::vector<std::string> names{"a.example", "b.example", "c.example"};
  // The names stay the same and change their order only, so one pair can take the place of another
  // without a name being added or lost.
  std::ranges::partition(names, [&](const std::string& name) { return name == first; });
  return net::SelfSigned(names, begins).value();
}

std::string hashOf(const net::KeyPair& pair) { return net::CertificateSha256(pair.CertificatePem).value(); }

// One certificate file and one key file in a temporary folder serve all inbounds of a test. A test
// replaces the files, calls follow() and looks at three things: the calls to the core, the
// certificate that apps are told of and the text of the trouble.
class FollowCertificatesTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    // Certificates are made with the time of the system by default, so the clock of the panel has
    // to show about the same.
    Now = SystemClock();
  }

  // As certbot does it.
  void put(const std::string& name, const std::string& text) {
    ASSERT_TRUE(WriteFile(folder_ / "new", text));
    // Renaming puts the complete file in place in one step, so nobody can read a half-written one.
    std::filesystem::rename(folder_ / "new", folder_ / name);
  }
  void renew(const net::KeyPair& pair) {
    put("c.pem", pair.CertificatePem);
    put("k.pem", pair.KeyPem);
  }

  Inbound withTls(std::int64_t port, const std::string& option = "") {
    // Doubled braces are literal ones for fmt. The last placeholder stands inside the certificate
    // object, so an option has to bring its own leading comma.
    constexpr const char* stream =
        R"({{"network":"tcp","security":"tls","tlsSettings":{{"certificates":[
            {{"certificateFile":"{}","keyFile":"{}"{}}}]}}}})";
    return {.Enable = true,
            .Port = port,
            .Protocol = "vless",
            .Settings = {R"({"clients":[],"decryption":"none"})"},
            .StreamSettings = {fmt::format(stream, folder_ / "c.pem", folder_ / "k.pem", option)}};
  }
  std::int64_t add(const Inbound& inbound) {
    const std::int64_t id = Changes().Inbounds.AddInbound(inbound, changes::Sender::Panel).value().Id;
    // Discards the calls of the creation, so that follow() returns its own alone.
    Calls();
    return id;
  }

  std::vector<std::string> follow() {
    Changes().Inbounds.FollowCertificates();
    return Calls();
  }
  net::ServedCertificate told(std::int64_t id) { return CertificatesOf(StoredInbound(id)).at(0); }
  std::string trouble() { return Changes().Inbounds.CertificateTrouble(); }

  // Both sign themselves. The second counts as issued by an authority only in tests that hand it
  // to a test::TrustedCertificate.
  const net::KeyPair own_ = pairOf("a.example");
  const net::KeyPair authoritys_ = pairOf("b.example");
  const test::TemporaryFolder folder_;
};

// Each case starts with the old pair and replaces the certificate before the key. While the two
// don't fit, nothing is sent and apps are still told of the old one. Once they fit, an urgent
// change goes to the core by one call and an ordinary one by none, and then apps are told of the
// new one.
TEST_P(FollowCertificatesTest, TheServerHasTheNewOneBeforeAppsAreToldOfIt) {
  constexpr UnixMs day = 24 * 3'600'000;
  const net::KeyPair expired = pairOf("a.example", Now - 4'000 * day);
  // The certificates run for 3,650 days. One begun 4,000 days ago is long over, while this one
  // began half an hour less than 3,650 days ago and so has 1,800,000 ms left.
  const net::KeyPair ends = pairOf("c.example", Now - 3'650 * day + 1'800'000);
  const net::KeyPair wider = net::SelfSigned({"d.example", "a.example", "b.example", "c.example"}).value();
  const test::TrustedCertificate authority(
      {authoritys_.CertificatePem + expired.CertificatePem + ends.CertificatePem + wider.CertificatePem, ""});
  // All refuses apps from time 0 on, whenever they were told of the old certificate. ToldSinceEnd
  // refuses those told after it had expired, as apps told earlier were relying on a certificate
  // that was still valid.
  enum class Refused { None, All, ToldSinceEnd };
  const struct {
    const char* What;
    net::KeyPair Before;
    net::KeyPair After;
    bool IsUrgent = true;
    Refused Apps = Refused::None;  // of those that were told of the old one
  } cases[] = {
      {"an authority's in place of a self-signed one", own_, authoritys_, true, Refused::All},
      {"a self-signed one in place of an authority's", authoritys_, own_, true, Refused::All},
      {"another one that signs itself", own_, pairOf("a.example"), true, Refused::All},
      {"the renewal of an expired one", expired, authoritys_, true, Refused::ToldSinceEnd},
      {"the renewal of one that ends before the core reads the files", ends, authoritys_},
      {"one more name, which apps may use at once", authoritys_, wider},
      {"an ordinary renewal", wider, authoritys_, false},
  };
  std::int64_t port = 443;
  for (const auto& [what, before, after, isUrgent, apps] : cases) {
    renew(before);
    const std::int64_t id = add(withTls(++port));
    EXPECT_THAT(follow(), IsEmpty()) << what;
    std::vector<ToldPeriod> refused;
    // Worked out before the files change, while told() still gives the end of the old certificate.
    if (apps != Refused::None) refused = {{apps == Refused::All ? 0 : told(id).NotAfter, Now}};
    put("c.pem", after.CertificatePem);
    EXPECT_THAT(follow(), IsEmpty()) << what << ", whose key is still to come";
    EXPECT_EQ(told(id).Sha256, hashOf(before)) << what;
    EXPECT_THAT(trouble(), HasSubstr("does not match")) << what;
    put("k.pem", after.KeyPem);
    // The answer runs in the middle of the call to the core and checks that the old hash is still
    // stored then. The former answer is put back afterwards, because this one refers to variables
    // of the current round.
    const auto answer = std::exchange(Router.Answer, [&](const auto&) {
      EXPECT_EQ(told(id).Sha256, hashOf(before)) << what << ", before the server has it";
      return Result<void>();
    });
    EXPECT_EQ(follow().size(), isUrgent ? 1U : 0U) << what;
    Router.Answer = answer;
    EXPECT_EQ(told(id).Sha256, hashOf(after)) << what;
    EXPECT_THAT(told(id).Earlier, ElementsAre(hashOf(before))) << what;
    EXPECT_EQ(RefusedBy(StoredInbound(id), Now), refused) << what;
    EXPECT_THAT(follow(), IsEmpty()) << what;
    EXPECT_EQ(trouble(), "") << what;
    ASSERT_TRUE(Changes().Inbounds.DelInbound(id));
    Calls();
  }
}

// A period gives the times at which an app must have been told to need an update. At first that is
// everybody up to the change, {0, left}. When the first certificate is back, those who know it are
// fine again and only those told in between are left, {left, Now}. The next change starts from 0
// again. The clock moves between the steps to keep the periods apart.
TEST_P(FollowCertificatesTest, WhoeverKnowsTheFormerOneHasNoNeedToUpdateWhenItIsBack) {
  renew(own_);
  const std::int64_t id = add(withTls(443));
  const UnixMs left = ++Now;
  const net::KeyPair other = pairOf("c.example");
  renew(other);
  follow();
  EXPECT_EQ(RefusedBy(StoredInbound(id), Now), (std::vector<ToldPeriod>{{0, left}}));
  ++Now;
  renew(own_);
  follow();
  EXPECT_EQ(RefusedBy(StoredInbound(id), Now), (std::vector<ToldPeriod>{{left, Now}}));
  ++Now;
  renew(other);
  follow();
  EXPECT_EQ(RefusedBy(StoredInbound(id), Now), (std::vector<ToldPeriod>{{0, Now}}));
}

TEST_P(FollowCertificatesTest, AppsAreToldOfTheOldOneUntilTheCoreTakesTheNew) {
  renew(own_);
  const std::int64_t id = add(withTls(443));
  const test::TrustedCertificate authority(authoritys_);
  renew(authoritys_);
  // The call is made and fails, so the core still shows the old certificate and apps must go on
  // expecting it. The reason shows up as trouble.
  Router.Answer = [](const auto&) { return Fail("no answer"); };
  EXPECT_THAT(follow(), ElementsAre("local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(told(id).Sha256, hashOf(own_));
  EXPECT_THAT(trouble(), HasSubstr("no answer"));

  Inbound edited = StoredInbound(id);
  edited.Remark = "renamed";
  ASSERT_TRUE(Changes().Inbounds.UpdateInbound(edited, changes::Sender::Panel));
  EXPECT_EQ(told(id).Sha256, hashOf(own_)) << "an edit that the core doesn't notice";

  // Unlike other errors this one counts as done.
  Router.Answer = [](const auto&) { return FailAs(core::XrayNotRunning, "not running"); };
  EXPECT_THAT(follow(), ElementsAre("local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(told(id).Sha256, hashOf(authoritys_)) << "a core that is down reads the file when it starts";
  std::filesystem::remove(folder_ / "c.pem");
  EXPECT_THAT(follow(), IsEmpty());
  EXPECT_EQ(told(id).Sha256, hashOf(authoritys_)) << "the server goes on with it";
}

// The core gives up on files that it couldn't read once.
TEST_P(FollowCertificatesTest, AfterFilesThatCouldNotBeReadTheCoreGetsAnyRenewal) {
  const net::KeyPair renewed = pairOf("c.example");
  const test::TrustedCertificate authority({authoritys_.CertificatePem + renewed.CertificatePem, ""});
  renew(authoritys_);
  const std::int64_t id = add(withTls(443));
  // The certificate alone is of no use to the core. Nothing is sent when the key is missing or
  // when it is back, but the failure is remembered until the next renewal.
  std::filesystem::rename(folder_ / "k.pem", folder_ / "away.pem");
  EXPECT_THAT(follow(), IsEmpty());
  std::filesystem::rename(folder_ / "away.pem", folder_ / "k.pem");
  EXPECT_THAT(follow(), IsEmpty());
  renew(renewed);
  EXPECT_THAT(follow(), ElementsAre("local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(told(id).Sha256, hashOf(renewed));
  // The call before has settled the matter, so an ordinary renewal is left to the core again.
  renew(authoritys_);
  EXPECT_THAT(follow(), IsEmpty());
}

TEST_P(FollowCertificatesTest, ACoreThatReadsTheFilesOnceGetsTheNewOneWhenItIsDue) {
  const net::KeyPair renewed = pairOf("c.example");
  const test::TrustedCertificate authority({authoritys_.CertificatePem + renewed.CertificatePem, ""});
  renew(authoritys_);
  const std::int64_t id = add(withTls(443, R"(,"oneTimeLoading":true)"));
  renew(renewed);
  EXPECT_THAT(follow(), IsEmpty());
  EXPECT_EQ(told(id).Sha256, hashOf(authoritys_));
  // Until this moment the update is put off, and apps are told of the certificate that the core
  // still has in memory.
  Now = told(id).RenewBy;
  EXPECT_THAT(follow(), ElementsAre("local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(told(id).Sha256, hashOf(renewed));
}

TEST_P(FollowCertificatesTest, ACoreThatStartsHasWhatItCanLoad) {
  const net::KeyPair renewed = pairOf("c.example");
  const test::TrustedCertificate authority({authoritys_.CertificatePem + renewed.CertificatePem, ""});
  renew(own_);
  const std::int64_t id = add(withTls(443));
  renew(authoritys_);
  // Takes the files as the core finds them when it starts: a pair that fits is told to apps at
  // once, without a call.
  Changes().Inbounds.NoteCertificates();
  EXPECT_EQ(told(id).Sha256, hashOf(authoritys_));
  EXPECT_THAT(follow(), IsEmpty());

  put("c.pem", renewed.CertificatePem);
  // The certificate has no fitting key at this start, so the told one stays. As the core has none
  // loaded, the complete pair needs a call afterwards, although it would be an ordinary renewal
  // otherwise.
  Changes().Inbounds.NoteCertificates();
  EXPECT_EQ(told(id).Sha256, hashOf(authoritys_)) << "without its key, the core shows none";
  put("k.pem", renewed.KeyPem);
  EXPECT_THAT(follow(), ElementsAre("local: UpdateInbound in-443-tcp"));
  EXPECT_EQ(told(id).Sha256, hashOf(renewed));
}

TEST_P(FollowCertificatesTest, TheTroubleNamesAllInbounds) {
  renew(own_);
  add(withTls(443));
  add(withTls(444));
  // Both inbounds read the same files, so one fault is reported once with the names of both.
  put("c.pem", authoritys_.CertificatePem);
  follow();
  EXPECT_THAT(trouble(), HasSubstr(R"(inbound "in-443-tcp", inbound "in-444-tcp": )"));
}

TEST_ON_BOTH_ENGINES(FollowCertificatesTest);

}  // namespace
