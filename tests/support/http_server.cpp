/*
 * Answers each request with the page stored for its path, or with 404. Serve may change pages
 * meanwhile, as both sides lock mutex_.
 */
#include "support/http_server.h"

namespace test {

std::string HttpServer::Url(const std::string& path) const {
  return fmt::format("http://127.0.0.1:{}{}", server_.Port(), path);
}

void HttpServer::Serve(const std::string& path, const std::string& body, int status) {
  const std::lock_guard lock(mutex_);
  pages_[path] = {status, body};
}

void HttpServer::answer(Peer& peer) {
  while (const auto request = peer.ReadRequest()) {
    ++requests_;
    // The path stands between the first two spaces: "GET /a HTTP/1.1" gives "/a".
    const std::size_t begin = request->find(' ') + 1;
    const std::lock_guard lock(mutex_);
    const auto page = pages_.find(request->substr(begin, request->find(' ', begin) - begin));
    const auto [status, body] = page == pages_.end() ? std::pair(404, std::string()) : page->second;
    peer.Write(HttpAnswer(body, fmt::format("{} X", status), "Content-Type: text/html\r\n"));
  }
}

}  // namespace test
