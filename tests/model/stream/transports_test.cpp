#include "model/stream/transports.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "model/stream/checks.h"
#include "support/json.h"

namespace {

TEST(TransportsTest, ThePagesKnowTheSameTransports) {
  json::object pages = test::Json(ReadFile(TRANSPORTS_OF_THE_PAGES).value()).as_object();
  for (const StreamTransport& transport : StreamTransports()) {
    if (transport.Name == "quic") continue;
    const json::object row{{"isHttp", transport.IsHttp},
                           {"isUpgrade", transport.IsUpgrade},
                           {"hasPath", transport.HasPath},
                           {"fitsReality", transport.FitsReality}};
    EXPECT_EQ(test::Written(pages[transport.Name]), test::Written(row))
        << transport.Name << " in " << TRANSPORTS_OF_THE_PAGES;
    pages.erase(transport.Name);
  }
  EXPECT_EQ(pages, json::object());
}

TEST(TransportsTest, APathThatAppsDontReachIsRefused) {
  for (const StreamTransport& transport : StreamTransports()) {
    if (!transport.HasPath || transport.Name == "xhttp") continue;  // whose server decodes the path
    EXPECT_FALSE(ValidateStreamSettings(
        {{"network", transport.Name}, {transport.SettingsKey(), {{"path", "/a%20b"}}}}))
        << "model/stream/checks.cpp doesn't know " << transport.Name;
  }
}

}  // namespace
