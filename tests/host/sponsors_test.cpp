#include "host/sponsors.h"

#include <gtest/gtest.h>

#include "support/http_server.h"

namespace {

class SponsorsTest : public testing::Test {
 protected:
  host::Sponsors Open(const std::string& source) {
    return host::Sponsors(source, documents_, [this] { return now_; });
  }

  UnixMs now_ = 1000;
  test::HttpServer server_;
  net::HttpClient client_;
  host::RemoteDocuments documents_{client_, nullptr, [this] { return now_; }};
};

TEST_F(SponsorsTest, ListsThoseWhoAreActiveNow) {
  server_.Serve("/list", R"json({"contact":"hello@example.org","sponsors":[
      {"name":"a","url":"https://a.example.org","logo":"/sponsors/logo/a.png"},
      {"name":"later","startsAt":1001},
      {"name":"over","endsAt":1000,"logo":"/sponsors/logo/over.png"},
      {"name":"b","url":"javascript:alert(1)","startsAt":1000,"endsAt":1001}]
})json");
  host::Sponsors sponsors = Open(server_.Url("/list"));
  const host::SponsorList list = sponsors.GetSponsors({}).value();
  EXPECT_EQ(list.Contact, "hello@example.org");
  ASSERT_EQ(list.Sponsors.size(), 2u);
  EXPECT_EQ(list.Sponsors[0].Url, "https://a.example.org");
  EXPECT_EQ(list.Sponsors[1].Url, "");  // the page links to it

  server_.Serve("/sponsors/logo/a.png", "image");
  EXPECT_EQ(sponsors.GetSponsorLogo({}, "a.png")->Image, "image");
  EXPECT_EQ(sponsors.GetSponsorLogo({}, "a.png")->ContentType, "image/png");  // whatever the source says
  for (const char* name : {"", "b.png", "over.png", "../list", "a.png?x"})
    EXPECT_EQ(sponsors.GetSponsorLogo({}, name).error().Text, "unknown sponsor logo") << name;
  EXPECT_EQ(Open("").GetSponsors({}).error().Text, "no source of sponsors");
}

TEST_F(SponsorsTest, AsksTheSourceRarely) {
  host::Sponsors sponsors = Open(server_.Url("/list"));
  EXPECT_FALSE(sponsors.GetSponsors({}));
  server_.Serve("/list", "{}");
  EXPECT_FALSE(sponsors.GetSponsors({}));
  EXPECT_EQ(server_.Requests(), 1);
  now_ += 10 * 60'000;
  EXPECT_TRUE(sponsors.GetSponsors({}));
  now_ += 60 * 60'000 - 1;
  EXPECT_TRUE(sponsors.GetSponsors({}));
  EXPECT_EQ(server_.Requests(), 2);
  now_ += 1;
  EXPECT_TRUE(sponsors.GetSponsors({}));
  EXPECT_EQ(server_.Requests(), 3);
}

}  // namespace
