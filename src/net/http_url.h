// A parsed absolute URL.
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"

namespace net {

struct HttpUrl {
  std::string Text;  // as a request uses it, without fragment
  std::string Scheme;  // lower case
  std::string User;  // percent-decoded
  std::string Password;  // percent-decoded
  std::string Host;  // without brackets
  std::uint16_t Port = 0;  // the scheme's default if the text has none; 0 if that is unknown
  std::string Target;  // path and query, as a request names them

  // A relative URL is resolved against `foundAt`. Errors don't quote the text, which may hold a secret.
  static Result<HttpUrl> Parse(const std::string& text, const std::string& foundAt = "");

  bool IsHttp() const { return Scheme == "http" || Scheme == "https"; }
};

}  // namespace net
