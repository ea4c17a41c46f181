/*
 * Parses URLs with libcurl, whose handle takes the base and then the text, is changed in place,
 * and at last is read out part by part. Because the changes come before the reading, the whole
 * text and the separate parts agree.
 */
#include "net/http_url.h"

#include <memory>

#include <curl/curl.h>

#include "base/c_library.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/international_name.h"

namespace net {
namespace {

std::string get(CURLU* url, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return {};
  // The text belongs to libcurl, so it is copied before it is freed.
  const std::string copy = text;
  curl_free(text);
  return copy;
}

}  // namespace

Result<HttpUrl> HttpUrl::Parse(const std::string& text, const std::string& foundAt) {
  const Owned<CURLU, curl_url_cleanup> url(curl_url());
  constexpr unsigned flags = CURLU_NON_SUPPORT_SCHEME | CURLU_URLENCODE;
  CURLUcode code = CURLUE_OK;
  if (!foundAt.empty()) code = curl_url_set(url.get(), CURLUPART_URL, foundAt.c_str(), flags);
  // On a handle that already holds a URL, libcurl resolves a relative one against it.
  if (!code) code = curl_url_set(url.get(), CURLUPART_URL, text.c_str(), flags);
  if (code) return Fail("invalid URL: {}", LowerAscii(curl_url_strerror(code)));
  curl_url_set(url.get(), CURLUPART_HOST, AsciiName(get(url.get(), CURLUPART_HOST)).c_str(), 0);
  curl_url_set(url.get(), CURLUPART_FRAGMENT, nullptr, 0);

  // With this flag libcurl gives 443 for an https URL without a port. An unknown scheme gives
  // nothing, which becomes 0.
  const std::string port = get(url.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT);
  const std::string query = get(url.get(), CURLUPART_QUERY);
  return HttpUrl{
      .Text = get(url.get(), CURLUPART_URL),
      .Scheme = LowerAscii(get(url.get(), CURLUPART_SCHEME)),
      .User = get(url.get(), CURLUPART_USER, CURLU_URLDECODE),
      .Password = get(url.get(), CURLUPART_PASSWORD, CURLU_URLDECODE),
      .Host = std::string(WithoutBrackets(get(url.get(), CURLUPART_HOST))),
      .Port = static_cast<std::uint16_t>(port.empty() ? 0 : std::stoi(port)),
      .Target = get(url.get(), CURLUPART_PATH) + (query.empty() ? "" : "?" + query),
  };
}

}  // namespace net
