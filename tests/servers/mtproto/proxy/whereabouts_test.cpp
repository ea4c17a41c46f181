#include "servers/mtproto/proxy/whereabouts.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"
#include "support/until.h"

namespace servers::mtproto {
namespace {

using testing::ElementsAre;

net::Ip ip(const char* text) { return net::Ip::Parse(text).value(); }

TEST(MtprotoWhereaboutsTest, TheNextProcessKnowsWhereClientsCameFrom) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "clients";
  const auto loop = net::Loop::Start("test").Take();
  ClientList list;
  for (const char* name : {"ann", "ben", "carl"})
    list[name] = {.Key = fmt::format("{:16}", name), .Domain = "a.example"};
  const auto start = [&](Clients& clients) {
    std::unique_ptr<Whereabouts> whereabouts;
    loop->Call([&] {
      whereabouts = std::make_unique<Whereabouts>(*loop, file, clients, std::chrono::milliseconds(1));
    });
    return whereabouts;
  };
  const auto end = [&](std::unique_ptr<Whereabouts>& whereabouts) {
    loop->Call([&] { whereabouts.reset(); });
  };

  Clients clients(list);
  auto whereabouts = start(clients);
  loop->Call([&] {
    for (const auto& [name, address] :
         {std::pair("ann", "192.0.2.1"), {"ann", "2001:db8::1"}, {"ben", "192.0.2.1"}})
      clients.Welcome(clients.All().at(name), ip(address));
  });
  EXPECT_TRUE(test::Until([&] { return std::filesystem::exists(file); }));
  end(whereabouts);

  list.erase("carl");
  Clients next(list);
  whereabouts = start(next);
  const auto names = [&](const char* address) {
    std::vector<std::string> found;
    for (const ClientPtr& client : next.LatelyFrom(ip(address), "a.example")) found.push_back(client->Name);
    return found;
  };
  EXPECT_THAT(names("192.0.2.1"), ElementsAre("ben", "ann"));
  EXPECT_THAT(names("2001:db8::2"), ElementsAre("ann"));
  end(whereabouts);
}

}  // namespace
}  // namespace servers::mtproto
