/*
 * Checks the reading of geosite and geoip files, on bytes put together by the helpers of
 * test::geo. ScanGeodata goes through a whole file and returns its kind, its categories and the
 * spans where their records lie. ReadGeoEntries takes such records, with a kind, a search text, a
 * number of entries to skip and a limit, and returns one page of them.
 */
#include "core/geodata/reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/geodata/files.h"

namespace {

using namespace test::geo;
using testing::ElementsAre;

std::vector<std::string> texts(const core::GeoEntryPage& page) {
  std::vector<std::string> texts;
  for (const core::GeoEntry& entry : page.Items) texts.push_back(entry.Kind + " " + entry.Value);
  return texts;
}

TEST(GeodataReaderTest, MergesTheCategoriesOfAFile) {
  const std::string group = "\x23\x08\x05\x24";  // field 4, of an old kind that nobody reads
  // Codes and attributes are merged in lower case, so "CN" and "cn" make one category of three
  // entries, and "Ads" and "ads" one attribute. A domain without a value, a category without a
  // code and an empty attribute are left out, and the unknown field 9 is skipped.
  const std::string file =
      List({Category("CN", {Domain("a.cn", 2, {"Ads"}), Domain("", 2, {"lost"}), Domain("b.cn", 3, {"x"})}),
            Category("", {Domain("nobody", 2)}), Category("a", {Domain("c", 1)}) + group}) +
      Number(9, 1) + List({Category("cn", {Domain("c.cn", 0, {"ads", ""})})});
  const core::GeoIndex index = core::ScanGeodata(file, "my-ip-list.dat").value();
  // The content decides the kind, whatever the file name suggests.
  EXPECT_EQ(index.Kind, "site");
  ASSERT_EQ(index.Categories.size(), 2U);
  EXPECT_EQ(
      ToJson(index.Categories).Text,
      R"([{"code":"a","entries":1,"attributes":[]},{"code":"cn","entries":3,"attributes":["ads","x"]}])");
  std::vector<std::string> records;
  for (const core::ByteSpan& span : index.Spans.at("cn"))
    records.push_back(file.substr(span.Offset, span.Length));
  // Skips a.cn, the first of the three, while Total still counts it.
  const core::GeoEntryPage page = core::ReadGeoEntries(records, "site", "", 1, 5).value();
  EXPECT_EQ(page.Total, 3);
  EXPECT_THAT(texts(page), ElementsAre("full b.cn", "keyword c.cn"));
}

TEST(GeodataReaderTest, ShowsAddressesAsPeopleWriteThem) {
  // An IPv4 address mapped into IPv6, 16 bytes long, which keeps its IPv6 form when shown.
  const std::string mapped = std::string(10, '\0') + "\xff\xff\x01\x02\x03\x04";
  // The last two don't count: five bytes are no address, and 33 is beyond the 32 bits of IPv4.
  const std::string category =
      Category("x", {Cidr("\x0a\x01\x02\x03", 8), Cidr(mapped, 128), Cidr("12345", 8), Cidr("1234", 33)});
  EXPECT_EQ(core::ScanGeodata(List({category}), "x").value().Categories.at(0).Entries, 2);
  EXPECT_THAT(texts(core::ReadGeoEntries({category}, "ip", "", 0, 9).value()),
              ElementsAre("cidr 10.1.2.3/8", "cidr ::ffff:1.2.3.4/128"));
}

TEST(GeodataReaderTest, SearchesWithoutRegardToLetterCase) {
  // The unknown kind 7 is shown as "domain". A domain with no kind field counts as kind 0, a
  // keyword.
  const std::string category =
      Category("x", {Domain("Example.COM", 7), Bytes(2, "no.kind"), Domain("other", 2)});
  EXPECT_THAT(texts(core::ReadGeoEntries({category}, "site", "example", 0, 9).value()),
              ElementsAre("domain Example.COM"));
  EXPECT_THAT(texts(core::ReadGeoEntries({category}, "site", "no.", 0, 9).value()),
              ElementsAre("keyword no.kind"));
}

TEST(GeodataReaderTest, RefusesWhatIsNoGeodata) {
  const std::string file = List({Category("x", {Domain("a", 2)})});
  // The valid file comes first in the later cases, so the fault lies in the bytes cut off or
  // added. 0x07 holds field number 0, 0x0f wire type 7, and 0x23 0x2c opens group 4 but closes
  // group 5. A varint has at most ten bytes, so eleven with the top bit set are too long.
  const std::pair<std::string, const char*> cases[] = {
      {"", "file is not a geosite or geoip database"},
      {List({Category("x", {Domain("", 2)})}), "file is not a geosite or geoip database"},
      {file.substr(0, file.size() - 2), "file is not a geosite or geoip database: unexpected end of data"},
      {file + "\x07", "file is not a geosite or geoip database: invalid field number"},
      {file + "\x0f", "file is not a geosite or geoip database: reserved wire type"},
      {file + "\x23\x2c", "file is not a geosite or geoip database: mismatched end of a group"},
      {file + std::string(11, '\xff'), "file is not a geosite or geoip database: number too long"},
  };
  for (const auto& [bytes, fault] : cases) {
    const auto index = core::ScanGeodata(bytes, "geosite.dat");
    ASSERT_FALSE(index) << fault;
    EXPECT_EQ(index.error().Text, fault);
    EXPECT_TRUE(index.error().Is(core::NotGeodata));
  }
}

}  // namespace
