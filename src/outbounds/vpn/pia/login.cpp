#include "base/json/json.h"
#include "outbounds/vpn/pia/exchange.h"

namespace outbounds {
namespace {

constexpr std::size_t longestAnswer = 64 << 10;

template <class... Args>
auto unavailable(fmt::format_string<Args...> format, Args&&... args) {
  return FailAs(PiaAuthenticationUnavailable, format, std::forward<Args>(args)...);
}

}  // namespace

Result<std::string> FetchPiaToken(const net::HttpClient& http, const Context& context,
                                  const std::string& endpoint, const std::string& username,
                                  const std::string& password) {
  if (!IsPiaSecret(username, 1, 256) || !IsPiaSecret(password, 1, 1024))
    return FailAs(PiaInvalidCredentials, "Enter a valid PIA username and password.");
  const auto answer = TRY(AskPia(http, context,
                                 {.Method = "POST",
                                  .Url = endpoint,
                                  .Headers = {{"Accept", "application/json"}},
                                  .Form = {{"username", username}, {"password", password}},
                                  .BodyLimit = longestAnswer},
                                 unavailable("PIA authentication could not be reached.").value()));
  if (answer.Status == 401 || answer.Status == 403)
    return FailAs(PiaInvalidCredentials, "The PIA username or password was rejected.");
  if (answer.Status != 200) return unavailable("PIA authentication returned HTTP {}.", answer.Status);
  if (!HasMediaType(answer, {"application/json"}))
    return unavailable("PIA authentication returned an unexpected content type.");
  if (answer.Body.size() > longestAnswer)
    return unavailable("PIA authentication returned an invalid response.");

  const auto parsed = ParseJson(answer.Body);
  std::string token(parsed ? FindText(*parsed, "token") : "");
  if (!IsPiaSecret(token, 16, 4096))
    return unavailable("PIA authentication returned an invalid token response.");
  return token;
}

}  // namespace outbounds
