#include "servers/amneziawg/amneziawg_fixture.h"

#include <unistd.h>

#include "servers/amneziawg/device_text.h"

namespace servers::amneziawg {
namespace {

const net::Ip loopback = net::Ip::Parse("127.0.0.1").Take();
const net::Ip elsewhere = net::Ip::Parse("192.0.2.1").Take();

std::string addressOf(int number) { return fmt::format("10.8.1.{}", number); }

}  // namespace

Instance TwoClients() {
  Instance instance{
      .Id = 1, .Tag = "in-51820-udp", .Listen = "127.0.0.1", .Server = DefaultAmneziaWGServer()};
  instance.Server.PrivateKey = test::TunnelKeys(1).Private;
  instance.Server.PublicKey = test::TunnelKeys(1).Public;
  for (int number = 2; const char* email : {"anna", "ben"}) {
    instance.Peers.push_back({.Email = email,
                              .PublicKey = test::TunnelKeys(number).Public,
                              .AllowedIPs = {addressOf(number) + "/32"}});
    ++number;
  }
  return instance;
}

Visitor::Visitor(const Instance& instance, int number, std::uint16_t server, int addressEnd)
    : loop_(net::Loop::Start("visitor").Take()) {
  const std::string text =
      DeviceLines(test::TunnelKeys(number).Private, 0, instance.Server).Take() +
      fmt::format("public_key={}\nendpoint=127.0.0.1:{}\nallowed_ip=0.0.0.0/0\nallowed_ip=::/0\n",
                  instance.Server.PublicKey, server);
  const auto accept = [this](const net::Path&, std::unique_ptr<net::netstack::TcpStream> stream) {
    auto& caller = *callers_.emplace_back(std::move(stream));
    caller.OnChange([&caller] {
      while (const std::size_t taken = caller.Write(caller.Peek())) caller.Consume(taken);
    });
  };
  const auto answer = [this](const net::Path& path, std::string_view datagram) {
    EXPECT_TRUE(tunnel_->Inside().SendUdp(path, datagram));
  };
  loop_->Call([&] {
    tunnel_ = Tunnel::Open(*loop_,
                           {.Listen = loopback,
                            .Addresses = {addressOf(addressEnd ? addressEnd : number)},
                            .MTU = EffectiveMTU(instance.Server.MTU, instance.Server.S4)},
                           {.Accepted = accept, .Received = answer})
                  .Take();
    EXPECT_TRUE(tunnel_->Configure(net::wireguard::ParseConfig(text).Take()));
  });
}

Visitor::~Visitor() {
  With([this](Tunnel&) {
    callers_.clear();
    stream_.reset();
    flow_.reset();
    tunnel_.reset();
  });
}

void Visitor::Connect(std::uint16_t port) {
  With([&](Tunnel& tunnel) {
    stream_ = tunnel.Inside().Connect({elsewhere, port}, 30s).Take();
    stream_->OnChange([this] { notify(); });
  });
}

void Visitor::AwaitServer() {
  wait([this] { return stream_->IsConnected(); });
}

std::string Visitor::Say(const std::string& text) {
  std::size_t written = 0;
  std::string heard;
  wait([&] {
    written += stream_->Write(std::string_view(text).substr(written));
    read(heard);
    return heard.size() >= text.size() || stream_->AtEnd() || stream_->Failure();
  });
  return heard;
}

std::string Visitor::HearAll() {
  std::string heard;
  With([this](Tunnel&) { stream_->CloseWrite(); });
  wait([&] {
    read(heard);
    return stream_->AtEnd() || stream_->Failure();
  });
  return heard;
}

void Visitor::read(std::string& heard) {
  for (std::string_view piece = stream_->Peek(); !piece.empty(); piece = stream_->Peek()) {
    heard += piece;
    stream_->Consume(piece.size());
  }
}

std::string Visitor::Ask(std::uint16_t port, const std::string& text) {
  std::string answer;
  With([&](Tunnel& tunnel) {
    const auto received = [this](std::string_view datagram) {
      datagrams_.emplace_back(datagram);
      notify();
    };
    if (!flow_) flow_ = tunnel.Inside().ConnectUdp({elsewhere, port}, 30s, {.Received = received}).Take();
    EXPECT_TRUE(flow_->Send(text));
  });
  wait([&] { return !datagrams_.empty(); });
  With([&](Tunnel&) {
    if (datagrams_.empty()) return;
    answer = datagrams_.front();
    datagrams_.pop_front();
  });
  return answer;
}

void Visitor::With(const std::function<void(Tunnel&)>& function) {
  loop_->Call([&] { function(*tunnel_); });
}

void Visitor::wait(const std::function<bool()>& done) {
  std::unique_lock lock(mutex_);
  for (int seen = changes_;; seen = changes_) {
    lock.unlock();
    bool isDone = false;
    loop_->Call([&] { isDone = done(); });
    lock.lock();
    if (isDone || !changed_.wait_for(lock, 30s, [&] { return changes_ != seen; })) return;
  }
}

void Visitor::notify() {
  const std::lock_guard lock(mutex_);
  ++changes_;
  changed_.notify_all();
}

App::App(const net::Endpoint& target) : loop_(net::Loop::Start("app").Take()) {
  loop_->Call([&] {
    socket_ = net::TcpSocket::Connect(*loop_, target).Take();
    socket_->OnChange([this] { run(); });
  });
}

App::~App() {
  loop_->Call([this] { socket_.reset(); });
}

std::string App::Say(const std::string& text) {
  std::promise<void> done;
  loop_->Call([&] {
    unsent_ = text;
    heard_.clear();
    wanted_ = text.size();
    done_ = &done;
    run();
  });
  if (done.get_future().wait_for(60s) != std::future_status::ready) ADD_FAILURE() << "it stalls";
  std::string heard;
  loop_->Call([&] {
    heard = heard_;
    done_ = nullptr;
  });
  return heard;
}

void App::run() {
  unsent_.erase(0, socket_->Write(unsent_));
  heard_ += socket_->Peek();
  socket_->Consume(socket_->Peek().size());
  if (done_ && (heard_.size() == wanted_ || socket_->Failure() || socket_->AtEnd()))
    std::exchange(done_, nullptr)->set_value();
}

UdpEcho::UdpEcho() : loop_(net::Loop::Start("echo").Take()) {
  const auto answer = [this](const net::Path& path, std::span<char> datagram) {
    socket_->Send(path, {datagram.data(), datagram.size()});
  };
  loop_->Call([&] { socket_ = net::UdpSocket::Open(*loop_, {loopback}, {answer}).Take(); });
}

UdpEcho::~UdpEcho() {
  loop_->Call([this] { socket_.reset(); });
}

void Echo(test::Peer& peer) {
  std::string buffer(65536, '\0');
  while (true) {
    const ssize_t size = read(peer.Descriptor(), buffer.data(), buffer.size());
    if (size <= 0) return;
    peer.Write({buffer.data(), static_cast<std::size_t>(size)});
  }
}

void AmneziaWGTest::Start() { server = Server::Start(options, instance).Take(); }

}  // namespace servers::amneziawg
