// Incremental parser for the HTTP/1.x requests of one connection. Wraps Beast's parser.
#pragma once

#include <memory>

#include "web/http.h"

namespace web {

class RequestParser {
 public:
  RequestParser();
  ~RequestParser();

  // Parses from the front of `bytes` and returns how many it consumed. Pass the rest again together with more
  // input, unless the request is done: then the rest belongs to the next request. Fails for a malformed
  // request, one without a host, and a head above 16 KiB or 100 headers.
  Result<std::size_t> Feed(std::string_view bytes);

  // Returns how many bytes of the head have been parsed.
  std::size_t HeadSize() const;

  // Whether the request line and all headers have been parsed.
  bool HasHead() const;

  // Whether the whole request, including its body, has been parsed.
  bool Done() const;

  // Returns the request without its body. Requires HasHead().
  Request TakeRequest();

  // Returns the body bytes that were parsed since the last call.
  std::string TakeBody();

  // Whether the current request allows another one on the same connection.
  bool KeepsAlive() const;

  bool IsHttp10() const;

  // Returns true, once, if the client waits for "100 Continue" before it sends the body.
  bool TakeExpectation();

  // Resets the parser for the next request.
  void StartAnew();

 private:
  class Parser;
  std::unique_ptr<Parser> parser_;
};

}  // namespace web
