#include "net/io/last_call.h"

#include <gtest/gtest.h>

namespace net {
namespace {

// What ends and goes on nevertheless.
struct Guest {
  explicit Guest(LastCall<std::string> left) : Left(std::move(left)) {}

  void Leave(std::string& diary) {
    Left("first");
    Left("second");
    diary += Name + " leaves, ";
  }

  const std::string Name = "a guest whose name is too long to lie in the object itself";
  LastCall<std::string> Left;
};

TEST(LastCallTest, TheOwnerHearsOnceWhenNothingGoesOnInTheObject) {
  const auto loop = Loop::Start("test").Take();
  std::string diary;
  std::unique_ptr<Guest> guest, landlord;
  loop->Call([&] {
    landlord = std::make_unique<Guest>([&](const std::string&) {
      landlord.reset();
      diary += "closed";
    });
    guest = std::make_unique<Guest>([&](const std::string& call) {
      guest.reset();
      landlord->Left("");
      diary += call + " call, ";
    });
    loop->Post([&] { diary += ", later"; });
    guest->Leave(diary);
  });
  loop->Call([&] {
    EXPECT_EQ(diary, std::string(Guest([](auto&&) {}).Name) + " leaves, first call, closed, later");
  });
}

TEST(LastCallTest, WhoDestroysTheObjectBeforeHearsNothing) {
  const auto loop = Loop::Start("test").Take();
  loop->Call([&] {
    auto guest = std::make_unique<Guest>([](const std::string&) { ADD_FAILURE(); });
    guest->Left("");
    guest.reset();
  });
}

}  // namespace
}  // namespace net
