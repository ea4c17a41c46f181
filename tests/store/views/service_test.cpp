#include "store/views/service.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/store_fixture.h"

namespace {

class ServiceViewTest : public test::StoreTest {};

TEST_P(ServiceViewTest, AStoppedCoreHindersOnlyThoseWhomItServes) {
  const std::pair<const char*, const char*> inbounds[] = {{"vless", "{}"},
                                                          {"amneziawg", R"({"server":{"kernelMode":true}})"},
                                                          {"amneziawg", R"({"server":{"kernelMode":false}})"},
                                                          {"mtproto", "{}"},
                                                          {"mtproto", R"({"routeThroughXray":true})"}};
  for (const auto& [protocol, settings] : inbounds) {
    Inbound inbound{.Protocol = protocol, .Settings = {settings}, .Tag = std::string(protocol) + settings};
    ASSERT_TRUE(db::Insert(Database(), inbound));
  }
  EXPECT_THAT(store::InboundsThroughCore(Database(), 0).value(), testing::ElementsAre(1, 3, 5));
}

TEST_ON_BOTH_ENGINES(ServiceViewTest);

}  // namespace
