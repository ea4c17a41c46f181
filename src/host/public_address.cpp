#include "host/public_address.h"

#include "base/text/text.h"
#include "base/time/time.h"

namespace host {
namespace {

using namespace std::chrono_literals;

constexpr const char* ipv4Services =
    "https://api4.ipify.org, https://ipv4.icanhazip.com, https://v4.ident.me, "
    "https://ipv4.wtfismyip.com/text, https://ipv4.seeip.org, https://checkip.amazonaws.com";
constexpr const char* ipv6Services =
    "https://api6.ipify.org, https://ipv6.icanhazip.com, https://v6.ident.me, "
    "https://ipv6.wtfismyip.com/text, https://ipv6.seeip.org";

constexpr auto addressPatience = 3s;
constexpr std::size_t longestAnswer = 256;
constexpr auto pauseAfterSuccess = 300s;
constexpr auto longestPause = 900s;
constexpr std::chrono::seconds ipv4Pauses[] = {60s};
constexpr std::chrono::seconds ipv6Pauses[] = {60s, 120s, 300s, longestPause};  // many machines never get one

}  // namespace

std::span<const Field> PublicIPs::Fields() {
  static constexpr Field fields[] = {Key<&PublicIPs::IPv4>("ipv4"), Key<&PublicIPs::IPv6>("ipv6")};
  return fields;
}

EchoServices EchoServices::Of(const Environment& environment) {
  return {CommaList(environment.Find("TOLVI_IPV4_ECHO").value_or(ipv4Services)),
          CommaList(environment.Find("TOLVI_IPV6_ECHO").value_or(ipv6Services))};
}

PublicAddress::PublicAddress(const net::HttpClient& client, EchoServices services, Clock clock,
                             std::string machineName)
    : client_(client),
      clock_(std::move(clock)),
      machineName_(std::move(machineName)),
      ipv4_{.Services = std::move(services.IPv4), .AddressSize = 4, .Pauses = ipv4Pauses},
      ipv6_{.Services = std::move(services.IPv6), .AddressSize = 16, .Pauses = ipv6Pauses} {}

// One lookup runs at a time, while `lookingUp_` is set. It asks for the families that were due when it began,
// and reads of them without the lock only what never changes: their services and the size of their addresses.

PublicIPs PublicAddress::Known() {
  const LockGuard lock(mutex_);
  std::vector<Family*> due;
  for (Family* family : {&ipv4_, &ipv6_})
    if (!lookingUp_ && IsDue(clock_(), family->NextLookup, longestPause)) due.push_back(family);
  if (!due.empty())
    lookingUp_ =
        tasks_.Start("public address", [this, due](const Context& context) { lookUp(context, due); });
  return {ipv4_.Address, ipv6_.Address};
}

std::string PublicAddress::KnownName() {
  const LockGuard lock(mutex_);
  return hasPublicName_ ? machineName_ : "";
}

PublicIPs PublicAddress::Resolve() {
  const PublicIPs known = Known();
  if (!known.IPv4.empty() || !known.IPv6.empty()) return known;
  WaitForLookup();
  return Known();
}

void PublicAddress::WaitForLookup() {
  UniqueLock lock(mutex_);
  lookupEnded_.wait(lock, [this]() REQUIRES(mutex_) { return !lookingUp_; });
}

void PublicAddress::lookUp(const Context& context, const std::vector<Family*>& due) {
  RunGuarded("public address", [&] {
    for (Family* family : due) {
      const auto found = ask(context, *family);
      const LockGuard lock(mutex_);
      keep(*family, found);
    }
    const bool isPublic = IsPublicName(context, machineName_, Known());
    const LockGuard lock(mutex_);
    hasPublicName_ = isPublic;
  });
  const LockGuard lock(mutex_);
  lookingUp_ = false;
  lookupEnded_.notify_all();
}

std::optional<std::string> PublicAddress::ask(const Context& context, const Family& family) const {
  for (const std::string& url : family.Services) {
    const auto answer = client_.Send(
        context, {.Url = url, .AllowPrivate = true, .Time = addressPatience, .BodyLimit = longestAnswer});
    if (!answer || answer->Status != 200) continue;
    const auto address = net::Address::Parse(Trim(answer->Body));  // error pages answer 200 too
    if (address && address->Bytes.size() == family.AddressSize) return address->Text();
  }
  return std::nullopt;
}

void PublicAddress::keep(Family& family, const std::optional<std::string>& found) const {
  const std::chrono::milliseconds pause =
      found ? pauseAfterSuccess : family.Pauses[std::min(family.Failures, family.Pauses.size() - 1)];
  family.NextLookup = clock_() + pause.count();
  family.Failures = found ? 0 : family.Failures + 1;
  if (found || family.Address.empty()) family.Address = found.value_or("N/A");
}

}  // namespace host
