/*
 * Runs a TCP server, with TLS if it has a key pair, and hands each connection to a callback as a
 * Peer. One thread accepts and starts another for each connection, which wraps the descriptor,
 * runs the callback and closes the descriptor at the end. The destructor uses the list of open
 * descriptors to wake callbacks that wait for bytes, then joins all threads. ReadUntil and
 * ReadRequest rest on the virtual Read, so they work the same with and without TLS.
 */
#include "support/small_server.h"

#include <csignal>

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/text/text.h"

namespace test {
namespace {

class PlainPeer final : public Peer {
 public:
  explicit PlainPeer(int descriptor) : descriptor_(descriptor) {}
  std::string Read(std::size_t size) override {
    std::string bytes(size, '\0');
    std::size_t done = 0;
    // recv may return less than was asked for, so this goes on until all is there or the client
    // closes. If 4 of 10 bytes came, the result has 4.
    for (ssize_t got; done < size && (got = recv(descriptor_, &bytes[done], size - done, 0)) > 0;)
      done += static_cast<std::size_t>(got);
    bytes.resize(done);
    return bytes;
  }
  void Write(std::string_view bytes) override { send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
  std::string ClientName() const override { return {}; }
  int Descriptor() const override { return descriptor_; }

 private:
  int descriptor_;
};

class TlsPeer final : public Peer {
 public:
  TlsPeer(int descriptor, const net::KeyPair& certificate)
      : context_(SSL_CTX_new(TLS_server_method())), descriptor_(descriptor) {
    // The length -1 makes OpenSSL read up to the terminating zero.
    BIO* const chain = BIO_new_mem_buf(certificate.CertificatePem.data(), -1);
    BIO* const key = BIO_new_mem_buf(certificate.KeyPem.data(), -1);
    X509* const own = PEM_read_bio_X509(chain, nullptr, nullptr, nullptr);
    EVP_PKEY* const secret = PEM_read_bio_PrivateKey(key, nullptr, nullptr, nullptr);
    SSL_CTX_use_certificate(context_, own);
    SSL_CTX_use_PrivateKey(context_, secret);
    // The context holds references of its own, so these can go.
    X509_free(own);
    EVP_PKEY_free(secret);
    BIO_free(chain);
    BIO_free(key);
    // Asks the client for a certificate, so that ClientName has one to read. The callback's 1
    // continues the handshake whatever the check of the chain found, and a client without a
    // certificate gets through too.
    SSL_CTX_set_verify(context_, SSL_VERIFY_PEER, [](int, X509_STORE_CTX*) { return 1; });
    tls_ = SSL_new(context_);
    SSL_set_fd(tls_, descriptor);
    // The handshake runs on the connection's own thread. If it fails, Read returns nothing and
    // Write does nothing, so the callback sees a closed connection.
    ready_ = SSL_accept(tls_) == 1;
  }
  ~TlsPeer() override {
    SSL_free(tls_);
    SSL_CTX_free(context_);
  }
  std::string Read(std::size_t size) override {
    std::string bytes(size, '\0');
    std::size_t done = 0;
    for (int got;
         ready_ && done < size && (got = SSL_read(tls_, &bytes[done], static_cast<int>(size - done))) > 0;)
      done += static_cast<std::size_t>(got);
    bytes.resize(done);
    return bytes;
  }
  void Write(std::string_view bytes) override {
    if (ready_) SSL_write(tls_, bytes.data(), static_cast<int>(bytes.size()));
  }
  std::string ClientName() const override {
    X509* const certificate = SSL_get1_peer_certificate(tls_);
    if (!certificate) return {};
    char name[256] = "";
    X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, name, sizeof name);
    X509_free(certificate);
    return name;
  }
  int Descriptor() const override { return descriptor_; }

 private:
  SSL_CTX* context_;
  SSL* tls_ = nullptr;
  int descriptor_;
  bool ready_ = false;
};

}  // namespace

std::string Peer::ReadUntil(std::string_view mark) {
  std::string text;
  // Reads single bytes so that nothing behind the mark is taken: the body of a request is still
  // there for the next Read.
  for (std::string next; !text.ends_with(mark) && !(next = Read(1)).empty();) text += next;
  return text;
}

std::optional<std::string> Peer::ReadRequest() {
  constexpr std::string_view headEnd = "\r\n\r\n";
  std::string request = ReadUntil(headEnd);
  if (!request.ends_with(headEnd)) return {};
  // Lowering ASCII keeps all positions, so the place found also holds in the request. The 18 is
  // the length of the searched text, and stoul stops at the line's end. Without this header the
  // request has no body.
  const auto length = LowerAscii(request).find("\r\ncontent-length: ");
  if (length != request.npos) request += Read(std::stoul(request.substr(length + 18)));
  return request;
}

void Peer::RelayTo(const std::string& host, std::uint16_t port, std::uint16_t from) {
  addrinfo* list = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), nullptr, &list)) return;
  const int target = socket(list->ai_family, SOCK_STREAM, 0);
  if (from) {
    const int on = 1;
    // Lingering for 0 seconds makes close reset the connection. It leaves no TIME_WAIT behind,
    // which would keep the port `from` busy.
    const linger reset{.l_onoff = 1, .l_linger = 0};
    const sockaddr_in source = {.sin_family = AF_INET, .sin_port = htons(from)};
    for (const int option : {SO_REUSEADDR, SO_REUSEPORT})
      setsockopt(target, SOL_SOCKET, option, &on, sizeof on);
    setsockopt(target, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    bind(target, reinterpret_cast<const sockaddr*>(&source), sizeof source);
  }
  const bool connected = connect(target, list->ai_addr, list->ai_addrlen) == 0;
  freeaddrinfo(list);
  pollfd sides[] = {{Descriptor(), POLLIN, 0}, {target, POLLIN, 0}};
  char buffer[16 << 10];
  // When one side closes or fails, the relay ends for both, after this pass over the two sides.
  for (bool open = connected; open && poll(sides, 2, -1) > 0;)
    for (int i = 0; i < 2; ++i) {
      if (!sides[i].revents) continue;
      const ssize_t size = recv(sides[i].fd, buffer, sizeof buffer, 0);
      if (size <= 0) open = false;
      else send(sides[1 - i].fd, buffer, static_cast<std::size_t>(size), MSG_NOSIGNAL);
    }
  close(target);
}

std::string HttpAnswer(std::string_view body, std::string_view status, std::string_view headers) {
  // Each of `headers` must bring its own line end, as in "X: 1\r\n", because the line end that
  // follows them is the blank line before the body.
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n{}\r\n{}", status, body.size(), headers, body);
}

SmallServer::SmallServer(Talk talk, std::optional<net::KeyPair> tls, std::string address, std::uint16_t port)
    : talk_(std::move(talk)), tls_(std::move(tls)), listener_(socket(AF_INET, SOCK_STREAM, 0)) {
  // Holds for the whole process. SSL_write cannot pass MSG_NOSIGNAL as the plain peer does, and a
  // client that left would otherwise end the test.
  std::signal(SIGPIPE, SIG_IGN);
  sockaddr_in place = {.sin_family = AF_INET, .sin_port = htons(port)};
  inet_pton(AF_INET, address.c_str(), &place.sin_addr);
  socklen_t size = sizeof place;
  const int on = 1;
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  bind(listener_, reinterpret_cast<const sockaddr*>(&place), size);
  listen(listener_, 64);
  // For port 0 the system has chosen one, and this reads it back. It happens before the thread
  // starts, so Port() is right once the constructor returns.
  getsockname(listener_, reinterpret_cast<sockaddr*>(&place), &size);
  port_ = ntohs(place.sin_port);
  accepting_ = std::thread([this] { accept(); });
}

SmallServer::~SmallServer() {
  {
    // The lock must be free again before the joins, since serve takes it to finish.
    std::lock_guard lock(mutex_);
    closing_ = true;
    for (const int descriptor : open_) shutdown(descriptor, SHUT_RDWR);
  }
  // Wakes the blocked accept. Its thread is joined first, because it adds to the threads that the
  // loop joins. The listener is closed last, so that its number cannot be reused while accept
  // still needs it.
  shutdown(listener_, SHUT_RDWR);
  accepting_.join();
  for (std::thread& thread : threads_) thread.join();
  close(listener_);
}

void SmallServer::accept() {
  for (int descriptor; (descriptor = ::accept(listener_, nullptr, nullptr)) >= 0;) {
    ++connections_;
    std::lock_guard lock(mutex_);
    // A connection that arrives after the destructor went through the open ones would not be shut
    // down, and joining its thread could wait forever.
    if (closing_) {
      close(descriptor);
      return;
    }
    const int on = 1;
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    open_.push_back(descriptor);
    threads_.emplace_back([this, descriptor] { serve(descriptor); });
  }
}

void SmallServer::serve(int descriptor) {
  if (tls_) {
    TlsPeer peer(descriptor, *tls_);
    talk_(peer);
  } else {
    PlainPeer peer(descriptor);
    talk_(peer);
  }
  // Removal and close share one lock, so the destructor cannot shut down a number that already
  // belongs to something else. The peer is gone by now, and TLS was freed while the descriptor was
  // open.
  std::lock_guard lock(mutex_);
  open_.remove(descriptor);
  close(descriptor);
}

}  // namespace test
