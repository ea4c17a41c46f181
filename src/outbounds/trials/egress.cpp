#include "outbounds/trials/egress.h"

#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "net/http_client.h"
#include "net/http_url.h"

namespace outbounds {
namespace {

constexpr std::chrono::seconds egressPatience(3);

// Returns an address of each family that the host has, as the outbound may have what this machine lacks.
std::vector<std::string> addressesOf(const Context& context, const std::string& host) {
  std::map<std::size_t, std::string> firsts;  // by the length of the address
  const auto all = net::Resolve(context.WithTimeout(egressPatience), host, net::Families::All);
  for (const net::Address& address : all.value_or(std::vector<net::Address>()))
    firsts.emplace(address.Bytes.size(), address.Text());
  std::vector<std::string> addresses;
  for (auto& [size, text] : firsts) addresses.push_back(std::move(text));
  return addresses;
}

}  // namespace

std::optional<TestEgressResult> ProbeEgressTrace(const Context& context, const std::string& proxy,
                                                 const std::string& url) {
  const auto page = net::HttpUrl::Parse(url);
  if (!page) return std::nullopt;
  const std::vector<std::string> addresses = addressesOf(context, page->Host);
  const net::HttpClient http;
  const auto answers = Parallel(addresses.size(), 2, [&](std::size_t i) {
    return http.Send(context, {.Url = url,
                               .Proxy = proxy,
                               .Address = addresses[i],
                               .Time = egressPatience,
                               .BodyLimit = 16 << 10,
                               .LongBody = net::Request::IsCut});
  });
  TestEgressResult result;
  for (const auto& answer : answers)
    if (answer && answer->Status / 100 == 2) ApplyEgressTrace(result, answer->Body);
  if (result == TestEgressResult()) return std::nullopt;
  return result;
}

void ApplyEgressTrace(TestEgressResult& result, const std::string& answer) {
  std::map<std::string, std::string> told;
  for (const std::string& line : Split(answer, '\n'))
    if (const std::size_t equals = line.find('='); equals != line.npos)
      told[Trim(line.substr(0, equals))] = Trim(line.substr(equals + 1));
  if (const auto address = net::Address::Parse(told["ip"])) {
    std::string& place = address->Bytes.size() == 4 ? result.IPv4 : result.IPv6;
    if (place.empty()) place = address->Text();
  }
  if (result.Country.empty()) result.Country = told["loc"];
  if (result.Warp.empty() || told["warp"] == "on") result.Warp = told["warp"];
}

}  // namespace outbounds
