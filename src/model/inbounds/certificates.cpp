#include "model/inbounds/certificates.h"

namespace {

constexpr std::size_t mostEarlier = 20;

}  // namespace

std::vector<net::ServedCertificate> CertificatesOf(const Inbound& inbound) {
  return ListFromJson<net::ServedCertificate>(inbound.Certificates.Text)
      .value_or(std::vector<net::ServedCertificate>());
}

void SetCertificates(Inbound& inbound, std::vector<net::ServedCertificate> shown) {
  const auto before = CertificatesOf(inbound);
  for (std::size_t i = 0; i < std::min(shown.size(), before.size()); ++i) {
    std::vector<std::string>& earlier = shown[i].Earlier = before[i].Earlier;
    earlier.insert(earlier.begin(), before[i].Sha256);
    std::erase(earlier, shown[i].Sha256);
    if (earlier.size() > mostEarlier) earlier.resize(mostEarlier);
  }
  inbound.Certificates.Text = shown.empty() ? "" : ToJson(shown).Text;
}
