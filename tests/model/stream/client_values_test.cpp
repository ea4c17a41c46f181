#include "model/stream/client_values.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "support/json.h"

namespace {

TEST(FingerprintsTest, ThePagesOfferThoseThatAllAppsKnow) {
  json::object pages = test::Json(ReadFile(FINGERPRINTS_OF_THE_PAGES).value()).as_object();
  for (const Fingerprint& browser : Fingerprints()) {
    if (!browser.IsCommon || browser.Name == "360" || browser.Name == "qq") continue;  // few know these
    EXPECT_EQ(At(pages[browser.Name], "hasTls13"), browser.HasTls13)
        << browser.Name << " in " << FINGERPRINTS_OF_THE_PAGES;
    pages.erase(browser.Name);
  }
  EXPECT_EQ(pages, json::object());
}

}  // namespace
