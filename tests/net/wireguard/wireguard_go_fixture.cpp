#include "net/wireguard/wireguard_go_fixture.h"

#include <signal.h>
#include <unistd.h>

#include "base/encoding/encoding.h"
#include "net/own_network_fixture.h"

namespace test {
namespace {

std::string base64Of(std::string_view hex) { return Base64Encode(HexDecode(hex).value()); }

}  // namespace

bool HasTunnels() { return access("/dev/net/tun", W_OK) == 0; }

WireguardGo::WireguardGo(const Options& options) : name_(fmt::format("wg{}", gettid())) {
  Command command = InOwnNetwork("wireguard-go -f " + name_);
  command.Environment = {{"LOG_LEVEL", "verbose"}};
  const auto watch = [this](std::string_view line) {
    if (line.contains("UAPI listener started") || line.contains("now Up")) ready_.Push(line);
  };
  child_ =
      ChildProcess::Start(command, {.Line = watch, .Ended = [this](const Finished&) { ready_.Push(""); }})
          .value();
  EXPECT_TRUE(ready_.Next() != "" && ready_.Next() != "") << "wireguard-go didn't start";
  std::string config =
      fmt::format("[Interface]\nPrivateKey={}\nListenPort=1000\n[Peer]\nPublicKey={}\nAllowedIPs={}\n",
                  base64Of(options.PrivateKey), base64Of(options.PeerKey), options.AllowedIPs);
  if (!options.PresharedKey.empty()) config += "PresharedKey=" + base64Of(options.PresharedKey) + "\n";
  if (!options.Endpoint.empty()) config += "Endpoint=" + options.Endpoint + "\n";
  RunInOwnNetwork(fmt::format("wg setconf {} /dev/stdin", name_), config);
  RunInOwnNetwork("ip -batch -", fmt::format("address add {1} dev {0}\nlink set {0} mtu {2} up\n", name_,
                                             options.Address, options.MTU));
}

double WireguardGo::ProcessorTime() const {
  clockid_t clock{};
  timespec used{};
  EXPECT_TRUE(clock_getcpuclockid(child_->Id(), &clock) == 0 && clock_gettime(clock, &used) == 0);
  return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
}

// Only an orderly end removes its control socket, which lies outside the namespace.
WireguardGo::~WireguardGo() {
  child_->Signal(SIGTERM);
  child_->WaitFor(std::chrono::seconds(5));
}

}  // namespace test
