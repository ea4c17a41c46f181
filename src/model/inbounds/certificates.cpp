/*
 * Remembers, for each certificate a server shows, in which period apps were told something that
 * makes them refuse it. SetCertificates compares the new list with the stored one place by place,
 * and stores the result as JSON in the inbound. RefusedBy turns that into periods, adding what
 * follows from expiry by the time it is asked.
 */
#include "model/inbounds/certificates.h"

namespace {

constexpr std::size_t mostEarlier = 20;

std::vector<StoredCertificate> storedOf(const Inbound& inbound) {
  return ListFromJson<StoredCertificate>(inbound.Certificates.Text)
      .value_or(std::vector<StoredCertificate>());
}

// Apps are told the hash of any other, and accept nothing else.
bool isAcceptedByItself(const net::ServedCertificate& certificate, UnixMs now) {
  return certificate.IsTrusted && certificate.NotAfter > now;
}

}  // namespace

std::span<const Field> StoredCertificate::Fields() {
  // The vector is static because the returned span points into it.
  static const std::vector<Field> fields = [] {
    const std::span<const Field> served = ServedCertificate::Fields();
    std::vector<Field> fields(served.begin(), served.end());
    fields.push_back(Key<&StoredCertificate::NeedsUpdateFrom>("needsUpdateFrom")
                         .OmitEmpty()
                         .Means("Unix time in milliseconds; see needsUpdateSince"));
    fields.push_back(Key<&StoredCertificate::NeedsUpdateSince>("needsUpdateSince")
                         .OmitEmpty()
                         .Means("Unix time in milliseconds; apps refuse it whose last update was before, but "
                                "not before needsUpdateFrom"));
    return fields;
  }();
  return fields;
}

std::vector<net::ServedCertificate> CertificatesOf(const Inbound& inbound) {
  const auto stored = storedOf(inbound);
  return {stored.begin(), stored.end()};
}

void SetCertificates(Inbound& inbound, const std::vector<net::ServedCertificate>& shown, UnixMs now) {
  const auto before = storedOf(inbound);
  std::vector<StoredCertificate> stored;
  for (const net::ServedCertificate& one : shown) {
    StoredCertificate& next = stored.emplace_back(StoredCertificate{one});
    // A place that had no certificate before has nothing to compare with, so no app is taken to
    // refuse this one.
    if (stored.size() > before.size()) continue;
    const StoredCertificate& last = before[stored.size() - 1];
    const bool isAccepted = isAcceptedByItself(next, now);
    // The period also stays if apps accept both certificates by themselves, since then they were
    // told no hash that could differ.
    if (next.Sha256 == last.Sha256 || (isAccepted && isAcceptedByItself(last, now))) {
      next.NeedsUpdateFrom = last.NeedsUpdateFrom;
      next.NeedsUpdateSince = last.NeedsUpdateSince;
    } else {
      // Apps that were told the hash of the last certificate refuse this one. But they were told none while
      // the last was valid and trusted, and before it came that of this one, if this one is back.
      const bool isBack = !last.NeedsUpdateFrom && last.Earlier == std::vector{next.Sha256};
      // Say A was replaced by B at 100 and comes back at 200, neither of them trusted. B has From
      // 0, Since 100 and Earlier {A}, so A gets From 100 and Since 200: who was told before 100
      // knows A's hash already.
      next.NeedsUpdateFrom =
          std::max(isAccepted && last.IsTrusted ? last.NotAfter : 0, isBack ? last.NeedsUpdateSince : 0);
      next.NeedsUpdateSince = now;
    }
    next.Earlier = last.Earlier;
    // The newest hash comes first, so the cut below drops the oldest. If the certificate is the
    // same, its hash is inserted and erased again, and the list stays as it was.
    next.Earlier.insert(next.Earlier.begin(), last.Sha256);
    std::erase(next.Earlier, next.Sha256);
    if (next.Earlier.size() > mostEarlier) next.Earlier.resize(mostEarlier);
  }
  inbound.Certificates.Text = stored.empty() ? "" : ToJson(stored).Text;
}

std::vector<ToldPeriod> RefusedBy(const Inbound& inbound, UnixMs now) {
  std::vector<ToldPeriod> periods;
  for (const StoredCertificate& one : storedOf(inbound)) {
    if (one.NeedsUpdateSince) periods.push_back({one.NeedsUpdateFrom, one.NeedsUpdateSince});
    // Whoever was told while this certificate was still valid got no hash, and refuses it now that
    // it has expired.
    if (one.IsTrusted && one.NotAfter <= now) periods.push_back({0, one.NotAfter});
  }
  return periods;
}
