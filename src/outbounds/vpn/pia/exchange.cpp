#include "outbounds/vpn/pia/exchange.h"

#include "base/encoding/encoding.h"
#include "base/text/pattern.h"
#include "base/text/text.h"

namespace outbounds {

Result<net::Response> AskPia(const net::HttpClient& http, const Context& context, net::Request request,
                             const Error& unreachable) {
  request.Headers.push_back({"User-Agent", "korvo-pia/1.0"});
  request.Redirects = 1;  // the first one fails
  request.AllowPrivate = true;  // the address is ours, or from a signed list
  request.Time = std::chrono::seconds(20);
  request.LongBody = net::Request::IsCut;
  ++request.BodyLimit;
  auto answer = http.Send(context, std::move(request));
  if (answer) return answer;
  if (answer.error().Is(Cancelled)) return FailAs(Cancelled, "The operation was cancelled.");
  if (answer.error().Is(Expired)) return FailAs(Expired, "The network request timed out.");
  if (answer.error().Is(net::CertificateRefused))
    return FailAs(net::CertificateRefused, "PIA's server identity could not be verified.");
  return tl::unexpected(unreachable);
}

bool HasMediaType(const net::Response& response, std::initializer_list<std::string_view> allowed) {
  const std::string type = Trim(Split(response.GetHeader("Content-Type"), ';').front());
  return std::ranges::any_of(allowed, [&](auto wanted) { return EqualIgnoringCase(type, wanted); });
}

bool IsPiaSecret(std::string_view text, std::size_t least, std::size_t most) {
  return text.size() >= least && text.size() <= most &&
         text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
}

bool IsPiaHost(std::string_view text) {
  static const Pattern labels =
      Pattern::Compile(
          R"(^[A-Za-z0-9]([A-Za-z0-9-]{0,61}[A-Za-z0-9])?(\.[A-Za-z0-9]([A-Za-z0-9-]{0,61}[A-Za-z0-9])?)*$)")
          .value();
  return text.size() <= 253 && labels.FoundIn(text) && !net::Address::Parse(text);
}

bool IsPiaAddress(std::string_view text) {
  const auto address = net::Address::Parse(text);
  return address && !text.contains(':') && address->Bytes != std::string(4, '\0');
}

bool IsWireguardKey(std::string_view text) {
  const auto bytes = Base64Decode(text);
  return bytes && bytes->size() == 32;
}

}  // namespace outbounds
