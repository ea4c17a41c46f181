#include "net/served_certificates.h"

#include <sys/stat.h>

#include "base/encoding/hash.h"
#include "base/files/files.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "base/time/time.h"
#include "net/address_guard.h"
#include "net/certificate_facts.h"
#include "net/certificates.h"

namespace net {
namespace {

using namespace std::chrono_literals;

// A certificate expires and authorities change without a change of the file.
constexpr std::chrono::milliseconds lifeOfVerdict = 1min;

constexpr std::chrono::milliseconds longestNotice = 14 * 24h;

constexpr std::size_t mostFiles = 1000;
constexpr std::int64_t largestFile = 1 << 20;

// Some certificates last for no more than six days.
UnixMs renewByOf(const CertificateFacts& facts) {
  return facts.NotAfter - std::min<UnixMs>((facts.NotAfter - facts.NotBefore) / 4, longestNotice.count());
}

bool isPem(std::string_view source) { return source.contains("-----BEGIN "); }

// Returns "" for what isn't a file: reading a device or a pipe might never end.
std::string versionOf(const std::string& path) {
  struct stat file = {};
  if (stat(path.c_str(), &file) != 0 || !S_ISREG(file.st_mode) || file.st_size > largestFile) return "";
  return fmt::format("{} {} {} {}.{}", file.st_dev, file.st_ino, file.st_size, file.st_ctim.tv_sec,
                     file.st_ctim.tv_nsec);
}

std::optional<ServedCertificate> read(std::string_view pem) {
  const auto chain = ReadPemCertificates(pem);
  if (!chain || chain->empty()) return std::nullopt;
  auto facts = ReadCertificateFacts(chain->front());
  if (!facts) return std::nullopt;
  const auto verified = VerifyChain(*chain);
  ServedCertificate certificate{.Sha256 = Sha256Hex(chain->front()),
                                .Names = std::move(facts->DnsNames),
                                .NotAfter = facts->NotAfter,
                                .RenewBy = renewByOf(*facts),
                                .IsTrusted = verified || verified.error().Is(CertificateEnded)};
  std::ranges::move(facts->Addresses, std::back_inserter(certificate.Names));
  return certificate;
}

}  // namespace

bool ServedCertificate::IsFor(std::string_view host) const {
  host = WithoutBrackets(host);
  if (const auto address = Address::Parse(host)) return std::ranges::count(Names, address->Text()) > 0;
  const std::string_view parent = host.substr(std::min(host.find('.'), host.size()));
  return std::ranges::any_of(Names, [&](std::string_view name) {
    return name.starts_with("*.") ? EqualIgnoringCase(name.substr(1), parent) : EqualIgnoringCase(name, host);
  });
}

std::span<const Field> ServedCertificate::Fields() {
  static constexpr Field fields[] = {
      Key<&ServedCertificate::Sha256>("sha256"),
      Key<&ServedCertificate::Names>("names").ShowEmptyList(),
      Key<&ServedCertificate::NotAfter>("notAfter").Means("Unix time in milliseconds"),
      Key<&ServedCertificate::RenewBy>("renewBy").OmitEmpty().Means("Unix time in milliseconds"),
      Key<&ServedCertificate::IsTrusted>("trusted"),
      Key<&ServedCertificate::Earlier>("earlier").OmitEmpty(),
  };
  return fields;
}

std::optional<ServedCertificate> ServedCertificates::Find(const std::string& source) {
  const std::string version = isPem(source) ? "text" : versionOf(source);
  if (version.empty()) return std::nullopt;
  const UnixMs now = clock_();
  {
    const auto files = files_.Lock();
    const auto known = files->find(source);
    if (known != files->end() && known->second.Version == version &&
        IsRecent(now, known->second.ReadAt, lifeOfVerdict))
      return known->second.Certificate;
  }
  auto certificate = read(isPem(source) ? source : ReadFile(source).value_or(""));
  const auto files = files_.Lock();
  if (files->size() >= mostFiles) files->clear();
  (*files)[source] = {version, now, certificate};
  return certificate;
}

}  // namespace net
