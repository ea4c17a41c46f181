// An absolute URL taken apart.
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"

namespace net {

struct HttpUrl {
  std::string Text;  // as a request uses it, without fragment
  std::string Scheme;  // lower case
  std::string User;  // decoded, like the password
  std::string Password;
  std::string Host;  // without brackets
  std::uint16_t Port = 0;  // the scheme's own when the text has none; 0 when unknown

  // A relative text needs the URL that it was found at. Errors don't repeat the text, which may hold a
  // secret.
  static Result<HttpUrl> Parse(const std::string& text, const std::string& foundAt = "");

  bool IsHttp() const { return Scheme == "http" || Scheme == "https"; }
};

}  // namespace net
