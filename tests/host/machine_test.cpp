#include <fstream>

#include <gmock/gmock.h>

#include "host/machine_sampler.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class MachineTest : public testing::Test {
 protected:
  MachineTest() { std::filesystem::create_directory(proc / "net"); }

  void Put(const std::string& name, const std::string& text) { std::ofstream(proc / name) << text; }
  host::Status After(std::chrono::milliseconds time) { return sampler.Sample(now += time); }

  test::TemporaryFolder proc;
  host::MachineSampler sampler{host::Machine(proc.Path()), host::ContainerReader(proc.Path())};
  host::MachineSampler::Moment now;
};

TEST_F(MachineTest, ReadsWhatTheKernelTells) {
  std::string processors;
  for (const char* place : {"0\ncore id : 0", "0\ncore id : 0", "1\ncore id : 0"})
    processors += fmt::format("processor\t: 0\ncpu MHz\t\t: 2400.5\nphysical id\t: {}\n\n", place);
  Put("cpuinfo", processors);
  Put("meminfo", "MemTotal: 100 kB\nMemFree: 10 kB\nMemAvailable: 60 kB\nSwapTotal: 8 kB\nSwapFree: 6 kB\n");
  Put("uptime", "350.92 1200.10\n");
  Put("loadavg", "0.50 1.25 2.00 1/200 999\n");
  Put("net/sockstat", "sockets: used 99\nTCP: inuse 10 orphan 7 tw 3 alloc 50 mem 1\nUDP: inuse 4 mem 2\n");
  Put("net/sockstat6", "TCP6: inuse 20\nUDP6: inuse 1\nUDPLITE6: inuse 9\n");

  const host::Status status = After(0s);
  EXPECT_EQ(status.CpuCores, 2);
  EXPECT_EQ(status.CpuSpeedMhz, 2400.5);
  EXPECT_EQ(ToJson(status.Mem).Text, R"({"current":40960,"total":102400})");
  EXPECT_EQ(ToJson(status.Swap).Text, R"({"current":2048,"total":8192})");
  EXPECT_EQ(status.Uptime, 350);
  EXPECT_THAT(status.Loads, ElementsAre(0.5, 1.25, 2));
  EXPECT_EQ(status.TcpCount, 33);
  EXPECT_EQ(status.UdpCount, 5);
  EXPECT_EQ(ToJson(FromJson<host::Status>(ToJson(status).Text).value()), ToJson(status));
}

TEST_F(MachineTest, CountsEachByteOnce) {
  std::string disks;
  for (const char* name :
       {"loop0", "sda", "sda1", "sdaa", "nvme0n1", "nvme0n1p1", "nvme0n10", "xvda1", "dm-0", "md0"})
    disks += fmt::format("   8   0 {} 9 9 1 9 9 9 2 9 0 9 9\n", name);
  Put("diskstats", disks);
  std::string interfaces = "Inter-| Receive | Transmit\n face |bytes packets\n";
  for (const char* name : {"lo", "eth0", "Docker0", "WG-home", "br-1", "ens3", "local0"})
    interfaces += fmt::format("  {}:100 1 0 0 0 0 0 0 200 2 0 0 0 0 0 0\n", name);
  Put("net/dev", interfaces);

  const host::Status status = After(0s);
  EXPECT_EQ(status.DiskTraffic.Read, 5 * 512);
  EXPECT_EQ(status.DiskTraffic.Write, 5 * 1024);
  EXPECT_EQ(ToJson(status.NetTraffic).Text, R"({"sent":600,"recv":300,"pktSent":6,"pktRecv":3})");
}

TEST_F(MachineTest, ARateNeedsTwoCountersThatDidNotFall) {
  const struct {
    const char* what;
    std::chrono::milliseconds after;
    int counter;  // -1: unreadable
    int rate;
  } steps[] = {
      {"the first", 2s, 1000, 0},    {"grown", 2s, 2000, 500},  {"at the same instant", 0s, 3000, 0},
      {"fallen", 2s, 100, 0},        {"unreadable", 2s, -1, 0}, {"readable again", 2s, 9000, 0},
      {"quickly", 500ms, 9100, 200},
  };
  for (const auto& [what, after, counter, rate] : steps) {
    Put("net/dev", fmt::format("eth0: {0} {0} 0 0 0 0 0 0 {0} {0}\n", counter));
    Put("diskstats", fmt::format("8 0 sda 0 0 {0} 0 0 0 {0}\n", counter));
    if (counter < 0)
      for (const char* name : {"net/dev", "diskstats"}) std::filesystem::remove(proc / name);
    const host::Status status = After(after);
    EXPECT_EQ(ToJson(status.NetIO), ToJson(host::NetRates{rate, rate, rate, rate})) << what;
    EXPECT_EQ(ToJson(status.DiskIO), ToJson(host::DiskCounters{rate * 512, rate * 512})) << what;
  }
}

TEST_F(MachineTest, TheUseOfTheProcessorsIsSmoothed) {
  const std::pair<const char*, double> steps[] = {
      {"100 0 0 100 0 0 0 0 0 0", 0},
      {"110 10 10 150 5 5 5 5 77 77", 50},  // guests are part of the first two
      {"110 10 10 150 5 5 5 5 77 77", 50},
      {"210 10 10 150 5 5 5 5 77 77", 65},
  };
  for (const auto& [times, percent] : steps) {
    Put("stat", fmt::format("cpu  {}\ncpu0 1 1 1 1\n", times));
    EXPECT_DOUBLE_EQ(After(2s).Cpu, percent) << times;
  }
}

TEST_F(MachineTest, WhatCannotBeReadIsZeroAndTheSpeedIsAskedForAgainLater) {
  Put("loadavg", "nan 1 2\n");
  const host::Status status = After(0s);
  EXPECT_THAT(ToJson(status).Text, HasSubstr(R"("loads":null)"));
  EXPECT_EQ(status.Mem.Total, 0);
  EXPECT_EQ(status.AppStats.Threads, 1);

  Put("cpuinfo", "processor: 0\ncpu MHz: 1000\n");
  EXPECT_EQ(After(299s).CpuSpeedMhz, 0);
  EXPECT_EQ(After(2s).CpuSpeedMhz, 1000);
}

}  // namespace
