// Answers that are long and change little between two requests, as when a program asks for the same list
// every few seconds. A caller that keeps the latest one gets the next as a difference:
//
//   X-kor-Base: the digest of the body that it has, or "none"       (request)
//   X-kor-Delta: that digest again                                  (response, if its body is a difference)
//
// See base/encoding/kept_text.h. Thread-safe.
#pragma once

#include <deque>

#include "base/encoding/kept_text.h"
#include "base/threads/guarded.h"
#include "web/http.h"

namespace web {

class ChangingAnswers {
 public:
  // Replaces the body by its difference from what the caller has. If that isn't known any more, or the
  // request has no such header, the response stays as it is.
  Response Shortened(const Request& request, Response response);

 private:
  std::shared_ptr<const KeptText> find(std::string_view digest) const;
  void keep(std::string_view body);

  Guarded<std::deque<std::shared_ptr<const KeptText>>> kept_;  // the latest first
};

}  // namespace web
