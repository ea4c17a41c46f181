/*
 * Downloads run over a bare protocol: the client sends a byte count as 12 decimal digits and the
 * server answers with that many filler bytes, so a connection can idle between requests.
 * SlowDownload reaches this server through a core's SOCKS port, and ClientApp has OtherCore start
 * such a core before anything connects to it. The first SlowDownload starts the server, which
 * later ones in the process share.
 */
#include "real_core/traffic.h"

#include <future>

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "base/files/files.h"
#include "support/ports.h"
#include "support/small_server.h"

namespace test {
namespace {

constexpr std::size_t requestLength = 12;  // a number of bytes, in decimal digits
constexpr std::size_t pieceLength = 64 << 10;
constexpr char filler = 'x';

// A request for 100000 is answered with 65536 bytes and then 34464. A read shorter than a whole
// request ends the loop.
void serve(Peer& peer) {
  const std::string piece(pieceLength, filler);
  for (std::string request; (request = peer.Read(requestLength)).size() == requestLength;)
    for (std::size_t left = std::stoull(request); left > 0; left -= std::min(left, pieceLength))
      peer.Write(std::string_view(piece).substr(0, left));
}

std::uint16_t downloadPort() {
  static const SmallServer server(serve);
  return server.Port();
}

// MSG_NOSIGNAL turns a write to a closed connection into a failed call, where SIGPIPE would end
// the test program. A partial send counts as failure.
bool sendAll(const Descriptor& socket, std::string_view bytes) {
  return send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes);
}

// The limit applies to each recv, so a long download that keeps moving doesn't run out of
// patience.
void setPatience(const Descriptor& socket, std::chrono::seconds patience) {
  const timeval time{patience.count(), 0};
  setsockopt(socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &time, sizeof(time));
}

json::object wholeConfig(json::object config, std::int64_t port) {
  if (!config.contains("outbounds")) config = {{"outbounds", json::array{config}}};
  config["inbounds"] =
      json::array{json::object{{"listen", "127.0.0.1"}, {"port", port}, {"protocol", "socks"}}};
  // What the configuration sends past the proxy must not leave this machine.
  for (json::value& outbound : Elements(config, "outbounds"))
    if (FindText(outbound, "protocol") == "freedom") outbound.get_object()["sendThrough"] = "127.0.0.1";
  return config;
}

}  // namespace

std::string RealCore() {
  const char* program = std::getenv("TEST_REAL_CORE");
  return program ? program : "";
}

SlowDownload::SlowDownload(std::int64_t socksPort) : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(static_cast<std::uint16_t>(socksPort));
  EXPECT_EQ(connect(socket_.Get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
  setPatience(socket_, std::chrono::seconds(10));

  // The SOCKS greeting, then CONNECT to 192.0.2.1.
  const std::uint16_t port = downloadPort();
  // A CONNECT reply with an IPv4 address has ten bytes. MSG_WAITALL keeps a reply that arrives in
  // parts from spilling into the downloaded bytes.
  char answer[10];
  sendAll(socket_, {"\5\1\0", 3});
  recv(socket_.Get(), answer, 2, MSG_WAITALL);
  sendAll(socket_,
          std::string{5, 1, 0, 1, '\xC0', 0, 2, 1, static_cast<char>(port >> 8), static_cast<char>(port)});
  recv(socket_.Get(), answer, sizeof(answer), MSG_WAITALL);
}

bool SlowDownload::Fetch(std::size_t bytes, std::chrono::seconds patience) const {
  setPatience(socket_, patience);
  // 1024 goes out as 000000001024.
  if (!sendAll(socket_, fmt::format("{:0{}}", bytes, requestLength))) return false;
  std::string piece(pieceLength, '\0');
  while (bytes > 0) {
    const ssize_t got = recv(socket_.Get(), piece.data(), std::min(bytes, pieceLength), 0);
    if (got < 0 && errno == EINTR) continue;
    // Bytes from `got` on are left from earlier reads, so only a wrong byte before that position
    // counts.
    if (got <= 0 || piece.find_first_not_of(filler) < static_cast<std::size_t>(got)) return false;
    bytes -= static_cast<std::size_t>(got);
  }
  return true;
}

OtherCore::OtherCore(json::object config) {
  config["log"] = {{"loglevel", "warning"}, {"access", "none"}};
  const std::string file = folder_ / "config.json";
  EXPECT_TRUE(WriteFile(file, CompactJson(config)));
  // Shared with the callbacks, which can run after the constructor has returned. A promise takes
  // one value, so Tell ignores the end of a core that had already started.
  struct Start {
    std::string Output;
    std::promise<bool> Succeeded;
    bool IsKnown = false;

    void Tell(bool succeeded) {
      if (!std::exchange(IsKnown, true)) Succeeded.set_value(succeeded);
    }
  };
  const auto start = std::make_shared<Start>();
  std::future<bool> succeeded = start->Succeeded.get_future();
  const auto read = [start](std::string_view line) {
    if (!start->IsKnown) start->Output.append(line).append("\n");
    if (line.ends_with(" started")) start->Tell(true);
  };
  process_ = ChildProcess::Start({.Program = RealCore(), .Arguments = {"run", "-c", file}},
                                 {.Line = read, .Ended = [start](const Finished&) { start->Tell(false); }})
                 .value();
  EXPECT_TRUE(succeeded.get()) << start->Output;
}

// port_ is declared before core_, so it has its value when wholeConfig reads it.
ClientApp::ClientApp(json::object config) : port_(FreePort()), core_(wholeConfig(std::move(config), port_)) {}

SlowDownload ClientApp::StartDownload() const {
  SlowDownload download(port_);
  EXPECT_TRUE(download.IsAlive()) << "the download doesn't start";
  return download;
}

}  // namespace test
