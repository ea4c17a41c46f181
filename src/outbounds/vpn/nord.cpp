#include "outbounds/vpn/nord.h"

#include "base/encoding/encoding.h"
#include "net/http_client.h"
#include "store/panel/setting_keys.h"

namespace outbounds {
namespace {

constexpr const char* onlyWireguard = "filters[servers_technologies][identifier]=wireguard_udp";

}  // namespace

Result<std::string> NordService::GetCountries(const Context& context) const {
  return get(context, fmt::format("/v1/servers/countries?{}", onlyWireguard));
}

Result<std::string> NordService::GetServers(const Context& context, const std::string& countryId) const {
  if (countryId.find_first_not_of("0123456789") != countryId.npos) return Fail("invalid country ID\n");
  return get(context, fmt::format("/v2/servers?limit=0&{}&filters[country_id]={}", onlyWireguard, countryId));
}

Result<std::string> NordService::SetKey(const std::string& privateKey) {
  if (privateKey.empty()) return Fail("private key cannot be empty\n");
  return save(privateKey, "");
}

Result<std::string> NordService::GetCredentials(const Context& context, const std::string& accessToken) {
  const std::string login = "Basic " + Base64Encode("token:" + accessToken);
  const std::string answer = TRY(get(context, "/v1/users/services/credentials", {{"Authorization", login}}));
  const std::string privateKey(FindText(TRY(ParseJsonObject(answer)), "nordlynx_private_key"));
  if (privateKey.empty()) return Fail("failed to retrieve NordLynx private key\n");
  return save(privateKey, accessToken);
}

Result<std::string> NordService::GetNordData() const { return settings_.GetString(store::NordKey); }

Result<void> NordService::DelNordData() { return settings_.SetString(store::NordKey, ""); }

Result<std::string> NordService::get(const Context& context, const std::string& target,
                                     std::vector<net::Header> headers) const {
  net::Request request{.Url = api_ + target,
                       .Headers = std::move(headers),
                       .AllowPrivate = true,  // the address is ours
                       .Time = std::chrono::seconds(15),
                       .BodyLimit = 10 << 20,
                       .LongBody = net::Request::IsCut};
  const auto answer = TRY(http_.Send(context, std::move(request)));
  if (answer.Status != 200) return Fail("NordVPN API error: {}", net::DescribeStatus(answer.Status));
  return answer.Body;
}

Result<std::string> NordService::save(const std::string& privateKey, const std::string& accessToken) {
  const std::string text = CompactJson({{"private_key", privateKey}, {"token", accessToken}});
  TRY(settings_.SetString(store::NordKey, text));
  return text;
}

}  // namespace outbounds
