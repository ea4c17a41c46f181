#include "net/netstack/ip/reassembly.h"

#include "net/netstack/netstack_fixture.h"

namespace net::netstack {
namespace {

const std::string text = Noise(70'000, 1);

struct Piece {
  std::size_t Offset;
  std::size_t Size;
  bool IsLast = false;
};

Packet fragment(Piece piece, std::uint32_t id = 0, int source = 0) {
  return {IpOf(fmt::format("10.8.{}.{}", source / 256, source % 256)), IpOf("192.0.2.7"), Protocol::Udp,
          std::string_view(text).substr(piece.Offset, piece.Size), Fragment{id, piece.Offset, piece.IsLast}};
}

TEST(ReassemblyTest, JoinsFragmentsInAnyOrderUnlessTheyContradictEachOther) {
  const std::tuple<std::string_view, std::vector<Piece>, std::optional<std::size_t>> cases[] = {
      {"backwards", {{16, 3, true}, {8, 8}, {0, 8}}, 19},
      {"with a duplicate", {{0, 8}, {0, 8}, {8, 1, true}}, 9},
      {"an overlap as large as the gap", {{0, 16}, {8, 8}, {24, 8, true}}, std::nullopt},
      {"an overlap from below", {{8, 8}, {0, 16}, {24, 8, true}}, std::nullopt},
      {"bytes beyond the end", {{8, 8, true}, {16, 8}}, std::nullopt},
      {"an end before other bytes", {{16, 8}, {8, 8, true}}, std::nullopt},
      {"the largest", {{0, 65512}, {65512, 3, true}}, 65515},
      {"too large", {{0, 65512}, {65512, 4, true}}, std::nullopt},
  };
  for (const auto& [name, pieces, size] : cases) {
    Reassembly reassembly;
    std::optional<std::string> whole;
    for (const Piece& piece : pieces) whole = reassembly.Add(fragment(piece), {});
    EXPECT_TRUE(size ? whole == text.substr(0, *size) : !whole) << name;
  }
}

TEST(ReassemblyTest, ForgetsAPacketThatIsLateOrCrowdedOutButNotForTheFloodOfOneOtherSource) {
  const auto survives = [](int packets, int (*sourceOf)(int), Moment::duration delay = {}) {
    Reassembly reassembly;
    reassembly.Add(fragment({0, 8}), {});
    for (int i = 1; i <= packets; ++i) reassembly.Add(fragment({0, 60'000}, i, sourceOf(i)), {});
    return reassembly.Add(fragment({8, 8, true}), Moment(delay)).has_value();
  };
  EXPECT_TRUE(survives(1000, [](int) { return 1; }));
  EXPECT_FALSE(survives(16, [](int) { return 0; }));
  EXPECT_FALSE(survives(200, [](int i) { return i; }));
  EXPECT_FALSE(survives(0, nullptr, 15s));
}

TEST(ReassemblyTest, JoinsPacketsForAsLongAsTheTunnelIsUp) {
  Reassembly reassembly;
  for (int i = 0; i < 20'000; ++i) {
    reassembly.Add(fragment({0, 1400}, i), {});
    ASSERT_TRUE(reassembly.Add(fragment({1400, 8, true}, i), {})) << "packet " << i;
  }
}

}  // namespace
}  // namespace net::netstack
