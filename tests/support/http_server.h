// A plain web server on this machine, for code that fetches things.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <thread>

namespace test {

class HttpServer {
 public:
  HttpServer();
  ~HttpServer();
  HttpServer(const HttpServer&) = delete;

  std::string Url(const std::string& path) const;

  // Everything else gets 404.
  void Serve(const std::string& path, const std::string& body, int status = 200);

  int Requests() const { return requests_; }  // so far

 private:
  void run();
  void answer(int connection);

  int socket_;
  std::uint16_t port_ = 0;
  std::mutex mutex_;
  std::map<std::string, std::pair<int, std::string>> pages_;
  std::atomic<int> requests_ = 0;
  std::thread thread_;
};

}  // namespace test
