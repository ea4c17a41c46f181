#include "core/geodata/store.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/files.h"
#include "core/geodata/files.h"
#include "core/geodata/reference.h"

namespace {

using namespace test::geo;
using core::RuleKind;
using testing::ElementsAre;

class GeodataStoreTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(mkdtemp(root_.data()));
    std::filesystem::create_directory(folder());
    write("geosite.dat", List({Category("google", {Domain("g.co", 2, {"ads"})}),
                               Category("goo-ads", {Domain("a", 2)}), Category("cn", {Domain("b", 2)})}));
    write("geoip.DAT", List({Category("cn", {Cidr("1234", 8)})}));
  }
  void TearDown() override { std::filesystem::remove_all(root_); }

  std::string folder() const { return root_ + "/assets"; }
  void write(const std::string& name, const std::string& bytes) {
    ASSERT_TRUE(WriteFile(folder() + "/" + name, bytes));
  }

  std::string root_ = testing::TempDir() + "geodata-XXXXXX";
};

TEST_F(GeodataStoreTest, ListsFilesWithTheirFaults) {
  write("broken.dat", "text");
  write("notes.txt", "");
  std::filesystem::create_directory(folder() + "/folder.dat");
  core::GeodataStore store(folder());
  std::vector<std::string> shown;
  const std::vector<core::GeoFile> files = store.ListFiles().value();
  for (const core::GeoFile& file : files)
    shown.push_back(fmt::format("{} {} {}", file.Name, file.Kind, file.Error.empty() ? file.Categories : -1));
  EXPECT_THAT(shown, ElementsAre("broken.dat  -1", "geoip.DAT ip 1", "geosite.dat site 3"));
  EXPECT_FALSE(core::GeodataStore(folder() + "/none").ListFiles());
}

TEST_F(GeodataStoreTest, NamesNeverLeaveTheFolder) {
  core::GeodataStore store(folder());
  ASSERT_TRUE(WriteFile(root_ + "/secret.dat", List({Category("cn", {Domain("b", 2)})})));
  std::filesystem::create_symlink("../secret.dat", folder() + "/link.dat");
  std::filesystem::create_symlink("geosite.dat", folder() + "/inside.dat");
  std::filesystem::create_directory(folder() + "/sub.dat");
  for (const char* name : {"", "..", "../secret.dat", "sub/geoip.dat", "geoip.txt", "sub.dat", "link.dat"}) {
    const auto found = store.Lookup(name, "cn");
    ASSERT_FALSE(found) << name;
    EXPECT_TRUE(found.error().Is(core::InvalidGeodataName)) << name << found.error().Text;
  }
  EXPECT_TRUE(store.Lookup("inside.dat", "CN"));
  EXPECT_FALSE(store.Lookup("gone.dat", "cn"));
}

TEST_F(GeodataStoreTest, PagesCategoriesAndEntries) {
  core::GeodataStore store(folder());
  const auto codes = [&](const char* filter, int offset, int limit) {
    std::string codes;
    const auto page = store.Categories("geosite.dat", filter, offset, limit).value();
    for (const core::GeoCategory& category : page.Items) codes += category.Code + " ";
    return codes + std::to_string(page.Total);
  };
  EXPECT_EQ(codes("", 0, 0), "cn goo-ads google 3");
  EXPECT_EQ(codes(" GOO ", 1, 5), "google 2");
  EXPECT_EQ(codes("", -4, 1), "cn 3");
  EXPECT_EQ(codes("", 10, 0), "3");

  std::vector<std::string> many;
  for (int i = 0; i < 600; ++i) many.push_back(Domain("d", 2));
  write("many.dat", List({Category("x", many)}));
  EXPECT_EQ(store.Entries("many.dat", " X ", "", 0, 900)->Items.size(), 500U);
  EXPECT_EQ(store.Entries("many.dat", "x", "", 590, 0)->Items.size(), 10U);
  EXPECT_TRUE(store.Entries("many.dat", "y", "", 0, 0).error().Is(core::UnknownGeoCategory));
}

TEST_F(GeodataStoreTest, SeesReplacedFiles) {
  core::GeodataStore store(folder());
  EXPECT_EQ(store.Entries("geosite.dat", "cn", "", 0, 0)->Items.at(0).Value, "b");
  write("geosite.dat", List({Category("first", {Domain("x", 2)}), Category("cn", {Domain("new", 2)})}));
  EXPECT_EQ(store.Entries("geosite.dat", "cn", "", 0, 0)->Items.at(0).Value, "new");
}

TEST_F(GeodataStoreTest, TellsWhatRulesWouldNotFind) {
  core::GeodataStore store(folder());
  const auto issues = [&](RuleKind kind, const char* token) {
    return ToJson(core::ValidateTokens(store, kind, {" ", token})).Text;
  };
  for (const char* token :
       {"geosite:Google@ADS", "geosite:google@!ads", "domain:example.com", "ext-site:geosite.dat:cn"})
    EXPECT_EQ(issues(RuleKind::Site, token), "[]") << token;
  EXPECT_EQ(issues(RuleKind::Ip, "!ext:geoip.DAT:!cn"), "[]");
  EXPECT_EQ(issues(RuleKind::Site, "geoip:cn"), R"([{"token":"geoip:cn","reason":"wrongKind"}])");
  EXPECT_EQ(issues(RuleKind::Site, "geosite:a@"), R"([{"token":"geosite:a@","reason":"syntax"}])");
  EXPECT_EQ(issues(RuleKind::Site, "ext:x.dat:cn"),
            R"([{"token":"ext:x.dat:cn","reason":"fileMissing","file":"x.dat","code":"cn"}])");
  EXPECT_EQ(issues(RuleKind::Site, "geosite:us"),
            R"([{"token":"geosite:us","reason":"categoryMissing","file":"geosite.dat","code":"us"}])");
  EXPECT_EQ(
      issues(RuleKind::Site, "geosite:google@ads@!x"),
      R"([{"token":"geosite:google@ads@!x","reason":"attributeMissing","file":"geosite.dat","code":"!x"}])");
}

TEST(GeoReferenceTest, ReadsTokens) {
  const struct {
    RuleKind Kind;
    const char* Token;
    const char* Read;  // null: refused
  } cases[] = {
      {RuleKind::Site, " geosite:Google@Ads@!CN ", "geosite.dat google ads !cn"},
      {RuleKind::Site, "ext-domain:My.dat:a", "My.dat a"},
      {RuleKind::Site, "regexp:x", " "},
      {RuleKind::Site, "ext:a", nullptr},
      {RuleKind::Site, "ext::a", nullptr},
      {RuleKind::Site, " ", nullptr},
      {RuleKind::Ip, "!geoip:cn", "geoip.dat cn not"},
      {RuleKind::Ip, "!!geoip:cn", "geoip.dat cn"},
      {RuleKind::Ip, "ext-ip:my.dat:!private", "my.dat private not"},
      {RuleKind::Ip, "!ext:f.dat:!cn", "f.dat cn"},
      {RuleKind::Ip, "!10.0.0.0/8", " "},
      {RuleKind::Ip, "geoip:", nullptr},
      {RuleKind::Ip, "geosite:cn", nullptr},
  };
  for (const auto& [kind, token, expected] : cases) {
    const auto reference = core::ParseReference(token, kind);
    ASSERT_EQ(reference.has_value(), expected != nullptr) << token;
    if (!reference) continue;
    std::string read = reference->File + " " + reference->Code;
    for (const std::string& attribute : reference->Attributes) read += " " + attribute;
    EXPECT_EQ(read + (reference->Negated ? " not" : ""), expected);
  }
}

}  // namespace
