/*
 * Draws sheets of QR codes and reads them back with the zbarimg program, so that the picture
 * itself is tested and not the calls that made it. ChooseQrCodes picks the contents, DrawQrSheet
 * turns them into a picture with a legend, and scan returns what can be read in it. The sheets are
 * compared without regard to order.
 */
#include "notify/telegram/chat/pictures.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "notify/telegram/chat/chat_fixture.h"
#include "support/temporary_folder.h"

namespace {

using namespace notify::telegram;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAreArray;

using PicturesTest = test::TelegramTest;

// What a phone finds in the picture.
std::vector<std::string> scan(const std::string& picture) {
  const test::TemporaryFolder folder;
  EXPECT_TRUE(WriteFile(folder / "sheet.png", picture));
  // All kinds of code are switched off and QR switched on again, so no chance pattern is read as a
  // barcode.
  const auto scanned = RunCommand(
      {}, {.Program = "zbarimg",
           .Arguments = {"--quiet", "--raw", "-Sdisable", "-Sqrcode.enable", folder / "sheet.png"}});
  EXPECT_TRUE(scanned) << scanned.error().Text;
  std::vector<std::string> found = Split(scanned->Output, '\n');
  // The output ends with a line break, which leaves an empty piece at the end.
  found.pop_back();
  return found;
}

TEST_F(PicturesTest, EachCodeOfTheSheetCanBeScanned) {
  const std::string subscription = "https://panel.example.org:2096/sub/k3j4h5g6f7d8s9a0";
  std::vector<std::string> links;
  // Seven addresses go in with the five links, and six codes come out.
  for (const std::size_t size : {60u, 300u, 700u, 1100u, 50u})
    links.push_back(fmt::format("vless://{}?security=reality#Имя&{}", std::string(size, 'k'), size));
  const auto codes = ChooseQrCodes(subscription, "https://panel.example.org/json/a%20b", links);
  ASSERT_EQ(codes.size(), 6u);
  for (std::size_t count = 1; count <= codes.size(); ++count) {
    const std::vector<QrCode> some(codes.begin(), codes.begin() + static_cast<std::ptrdiff_t>(count));
    std::vector<std::string> contents;
    for (const QrCode& code : some) contents.push_back(code.Content);
    const auto sheet = DrawQrSheet(Texts, some);
    ASSERT_TRUE(sheet);
    EXPECT_THAT(scan(sheet->Picture), UnorderedElementsAreArray(contents)) << count;
  }
}

TEST_F(PicturesTest, TheLegendNumbersWhatIsThere) {
  const auto codes = ChooseQrCodes("https://a/", "", {std::string(2400, 'k'), "vless://b"});
  const auto sheet = DrawQrSheet(Texts, codes);
  ASSERT_TRUE(sheet);
  // The link of 2400 characters gets no code, yet the next one is still called link 2, its place
  // among the links.
  EXPECT_EQ(sheet->Legend.Markup(), "\r\n🔳 QR codes:\r\n1. Subscription\r\n2. App link 2\r\n");
  EXPECT_FALSE(DrawQrSheet(Texts, {{.Content = std::string(2400, 'k')}}));
  EXPECT_TRUE(ChooseQrCodes("", "https://json", {"vless://b"}).empty());
}

}  // namespace
