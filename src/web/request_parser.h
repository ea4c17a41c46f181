// Reads HTTP/1.1 requests out of the bytes of a connection, one after the other.
#pragma once

#include <memory>

#include "web/http.h"

namespace web {

class RequestParser {
 public:
  RequestParser();
  ~RequestParser();

  // Takes what it can use from the front of the bytes and answers how much that was. What it leaves must come
  // again with more behind it, or belongs to the next request.
  Result<std::size_t> Feed(std::string_view bytes);

  bool HasHead() const;
  bool Done() const;  // with the body

  Request TakeRequest();  // once it has the head; without the body
  std::string TakeBody();  // what came of it since the last call

  // Of the request that was taken.
  bool KeepsAlive() const;
  bool IsHttp10() const;
  bool TakeExpectation();  // once, when the body comes only after "100 Continue"

  void StartAnew();

 private:
  class Parser;
  std::unique_ptr<Parser> parser_;
};

}  // namespace web
