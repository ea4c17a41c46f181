/*
 * Checks that a machine's figures are measured against the limits of the container the program
 * runs in. The fixture builds small proc and sys/fs/cgroup trees in a temporary folder, and a
 * sampler reads them instead of the real ones. Tests put files there, take samples at made-up
 * moments and compare the status.
 */
#include "host/container.h"

#include <fstream>

#include <gmock/gmock.h>

#include "host/machine_sampler.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

class ContainerTest : public testing::Test {
 protected:
  ContainerTest() {
    Put("proc/meminfo", "MemTotal: 100 kB\nMemAvailable: 60 kB\nSwapTotal: 8 kB\nSwapFree: 6 kB\n");
  }

  void Put(const std::string& name, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(root / name).parent_path());
    std::ofstream(root / name) << text;
  }
  void PutGroup(const std::string& name, const std::string& text) {
    Put("sys/fs/cgroup/" + name, text + "\n");
  }
  // CPU load comes from the difference between two samples, so a test that wants it has to keep
  // one sampler rather than call this twice.
  host::MachineSampler Sampler() {
    return {host::Machine(root / "proc"), host::ContainerReader(root.Path())};
  }

  const test::TemporaryFolder root;
  const host::MachineSampler::Moment start;
};

TEST_F(ContainerTest, AMachinesOwnControlGroupIsNoContainer) {
  PutGroup("cpu.stat", "usage_usec 5");
  const host::Status status = Sampler().Sample(start);
  // 8 kB in total less 6 kB free are 2 kB, or 2048 bytes.
  EXPECT_EQ(status.Swap.Current, 2048);
  // cgroup.type is missing here, as it is in the root control group of a real machine.
  EXPECT_FALSE(ToJson(status).Text.contains("resourceScope") ||
               ToJson(status).Text.contains("unavailableMetrics"));
}

TEST_F(ContainerTest, TheFiguresAreMeasuredAgainstItsLimits) {
  // Entries end with a zero byte, so the length is given: 6 + 1 + 13 + 1 = 21.
  Put("proc/1/environ", std::string("HOME=/\0container=lxc\0", 21));
  // The process name has a parenthesis and a blank in it, so the fields can be counted only from
  // the last ")".
  Put("proc/1/stat", "1 (my) init) S 0 1 1 0 -1 4 1 2 3 4 5 6 7 8 20 0 1 0 100 999999999999\n");
  PutGroup("cgroup.type", "domain");
  PutGroup("cpu.max", "50000 100000");
  PutGroup("cpu.stat", "usage_usec 7000000\nuser_usec 1");
  PutGroup("memory.current", "5000");
  PutGroup("memory.max", "8000");
  PutGroup("memory.stat", "active_file 1\ninactive_file 3000");
  PutGroup("memory.swap.current", "100");
  PutGroup("memory.swap.max", "max");
  auto sampler = Sampler();
  // There is no earlier sample to compare with, so the load is 0.
  EXPECT_EQ(sampler.Sample(start).Cpu, 0);

  PutGroup("cpu.stat", "usage_usec 7250000");
  const host::Status status = sampler.Sample(start + 2s);
  EXPECT_EQ(status.ResourceScope, "lxc");
  // 250000 µs of work in 2 s are an eighth of a processor, and the limit is half of one (50000 of
  // 100000), so the load is 0.125 / 0.5 = 25 %. Half a processor is counted as one.
  EXPECT_EQ(status.Cpu, 25);
  EXPECT_EQ(status.LogicalPro, 1);
  // Files that the kernel can drop don't count as used: 5000 - 3000 = 2000. Swap without a limit
  // ("max") takes the machine's total, 8 kB = 8192 bytes.
  EXPECT_EQ(ToJson(status.Mem).Text, R"({"current":2000,"total":8000})");
  EXPECT_EQ(ToJson(status.Swap).Text, R"({"current":100,"total":8192})");
  EXPECT_GT(status.Uptime, 0);
  EXPECT_THAT(status.UnavailableMetrics, ElementsAre());
}

TEST_F(ContainerTest, WhatItHidesIsNamedAndNotTakenFromTheMachine) {
  PutGroup("cgroup.type", "domain");
  Put(".dockerenv", "");
  // Goes through JSON and back, so that the names of missing figures are checked as a reader gets
  // them.
  const auto status = FromJson<host::Status>(ToJson(Sampler().Sample(start)).Text).value();
  EXPECT_EQ(status.ResourceScope, "docker");
  EXPECT_THAT(status.UnavailableMetrics, ElementsAre("cpu", "swap", "uptime"));
  // The machine has 8192 bytes of swap, which must not pass for the container's.
  EXPECT_EQ(status.Swap.Total, 0);
}

}  // namespace
