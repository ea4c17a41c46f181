// Devices and sockets that run on real loops, for use from a test's own thread.
#pragma once

#include <future>

#include "net/wireguard/device.h"
#include "net/wireguard/tunnel_fixture.h"

namespace test {

// Collects what a loop hands over.
class Inbox {
 public:
  void Push(std::string_view bytes) {
    const std::lock_guard lock(mutex_);
    items_.emplace_back(bytes);
    changed_.notify_all();
  }

  // Returns "" if nothing arrives in time.
  std::string Next() {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, std::chrono::seconds(30), [&] { return taken_ < items_.size(); })) return "";
    return items_[taken_++];
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> items_;
  std::size_t taken_ = 0;
};

// A device on a loop of its own.
class RunningDevice {
 public:
  using Device = net::wireguard::Device;

  explicit RunningDevice(int keyNumber) : keys_(keyNumber), loop_(net::Loop::Start("wireguard").value()) {
    loop_->Call([&] {
      device_.emplace(*loop_, net::Ip(), 1420,
                      net::wireguard::Hooks{.Deliver = std::bind_front(&Inbox::Push, &delivered_)});
    });
  }
  ~RunningDevice() {
    loop_->Call([&] { device_.reset(); });
  }

  // Calls the function with the device on the loop's thread.
  template <class Function>
  auto With(const Function& function) {
    std::packaged_task<std::invoke_result_t<Function, Device&>(Device&)> task(function);
    loop_->Call([&] { task(*device_); });
    return task.get_future().get();
  }

  Result<void> Configure(std::string_view lines) {
    auto config = TRY(net::wireguard::ParseConfig(fmt::format("private_key={}\n{}", keys_.Private, lines)));
    return With([&](Device& device) { return device.Configure(std::move(config)); });
  }

  void Send(std::string_view packet) {
    With([&](Device& device) { device.Send(packet); });
  }

  std::string Next() { return delivered_.Next(); }
  std::uint16_t Port() { return With(&Device::Port); }
  net::wireguard::PeerStatus FirstPeer() { return With(&Device::Peers).at(0); }

 private:
  const TunnelKeys keys_;
  Inbox delivered_;
  const std::unique_ptr<net::Loop> loop_;
  std::optional<Device> device_;
};

// A plain UDP socket on a loop of its own.
class RunningSocket {
 public:
  explicit RunningSocket(std::string_view local) : loop_(net::Loop::Start("socket").value()) {
    const auto keep = [this](const net::Path&, std::span<char> bytes) {
      received_.Push({bytes.data(), bytes.size()});
    };
    loop_->Call(
        [&] { socket_ = net::UdpSocket::Open(*loop_, *net::Endpoint::Parse(local), {keep}).value(); });
  }
  ~RunningSocket() {
    loop_->Call([&] { socket_.reset(); });
  }

  void Send(std::string_view remote, std::string_view datagram) {
    loop_->Call([&] { socket_->Send({.Remote = *net::Endpoint::Parse(remote)}, datagram); });
  }

  std::string Next() { return received_.Next(); }
  net::Endpoint Local() const { return socket_->Local(); }

 private:
  Inbox received_;
  const std::unique_ptr<net::Loop> loop_;
  std::unique_ptr<net::UdpSocket> socket_;
};

// A peer that may use any IPv4 address.
inline std::string PeerLines(int keyNumber, std::string_view endpoint = "") {
  return fmt::format("public_key={}\nallowed_ip=0.0.0.0/0\n{}{}\n", TunnelKeys(keyNumber).Public,
                     endpoint.empty() ? "" : "endpoint=", endpoint);
}

}  // namespace test
