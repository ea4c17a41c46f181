#include "net/own_network_fixture.h"

#include <thread>

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include "base/text/text.h"

namespace test {

void WithOwnNetwork(const std::function<void()>& test) {
  // All children are forked by one thread, which the first of them starts. It must not be in this network.
  EXPECT_TRUE(RunCommand(Context(), {.Program = "true"}));
  bool entered = false;
  std::thread([&] {
    entered = unshare(CLONE_NEWNET) == 0;
    if (!entered) return;
    RunInOwnNetwork("ip link set lo up");
    test();
  }).join();
  if (!entered) GTEST_SKIP() << "needs root, to make a network";
}

Command InOwnNetwork(const std::string& words, std::string input) {
  const std::string enter = fmt::format("--net=/proc/{}/task/{}/ns/net ", getpid(), gettid());
  return {.Program = "nsenter", .Arguments = Split(enter + words, ' '), .Input = std::move(input)};
}

void RunInOwnNetwork(const std::string& words, std::string input) {
  const auto finished =
      RunCommand(Context().WithTimeout(std::chrono::seconds(30)), InOwnNetwork(words, std::move(input)));
  ASSERT_TRUE(finished) << finished.error().Text;
  ASSERT_EQ(finished->Status, 0) << words << ": " << finished->Errors;
}

}  // namespace test
