#include "support/http_server.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <unistd.h>

namespace test {

HttpServer::HttpServer() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ::bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
  ::listen(socket_, 16);
  ::getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { run(); });
}

HttpServer::~HttpServer() {
  ::shutdown(socket_, SHUT_RDWR);
  thread_.join();
  ::close(socket_);
}

std::string HttpServer::Url(const std::string& path) const {
  return fmt::format("http://127.0.0.1:{}{}", port_, path);
}

void HttpServer::Serve(const std::string& path, const std::string& body, int status) {
  const std::lock_guard lock(mutex_);
  pages_[path] = {status, body};
}

void HttpServer::run() {
  for (int connection; (connection = ::accept(socket_, nullptr, nullptr)) >= 0;) {
    answer(connection);
    ::close(connection);
  }
}

void HttpServer::answer(int connection) {
  std::string head;
  char piece[4096];
  while (head.find("\r\n\r\n") == head.npos) {
    const auto count = ::recv(connection, piece, sizeof piece, 0);
    if (count <= 0) return;
    head.append(piece, count);
  }
  ++requests_;
  const std::size_t begin = head.find(' ') + 1;
  const std::lock_guard lock(mutex_);
  const auto page = pages_.find(head.substr(begin, head.find(' ', begin) - begin));
  const auto [status, body] = page == pages_.end() ? std::pair(404, std::string()) : page->second;
  const std::string text = fmt::format(
      "HTTP/1.1 {} X\r\nContent-Length: {}\r\nContent-Type: text/html\r\nConnection: close\r\n\r\n{}", status,
      body.size(), body);
  ::send(connection, text.data(), text.size(), MSG_NOSIGNAL);
}

}  // namespace test
