#include "base/logging/logger.h"
#include "changes/inbounds/certificates.h"
#include "changes/inbounds/inbounds.h"
#include "db/record.h"
#include "model/inbounds/certificates.h"
#include "model/protocols.h"
#include "runtime/forms.h"
#include "store/inbounds/rows.h"

namespace changes {
namespace {

// Whether apps that have the new pin would be refused by a server that still shows the old certificate.
bool needsItAtOnce(const Inbound& before, const Inbound& now) {
  const auto old = CertificatesOf(before), next = CertificatesOf(now);
  for (std::size_t i = 0; i < std::min(old.size(), next.size()); ++i)
    if (old[i].Sha256 != next[i].Sha256 && !next[i].IsTrusted) return true;
  return false;
}

}  // namespace

// Leaves what is noted if the certificates can't be read, as while a file is missing: the server goes on with
// what it has.
void Inbounds::noteCertificates(Inbound& inbound) const {
  auto shown = ReadCertificates(inbound, sources_.Certificates);
  if (!shown.empty()) SetCertificates(inbound, std::move(shown));
}

void Inbounds::FollowCertificates() {
  const auto inbounds = store::GetOwnCertificates(sources_.Database);
  if (!inbounds) return logger::Warning("certificates of inbounds: {}", inbounds.error().Text);
  for (const Inbound& inbound : *inbounds) {
    Inbound now = inbound;
    noteCertificates(now);
    if (now.Certificates == inbound.Certificates) continue;
    if (const auto followed = followCertificates(inbound.Id); !followed && !followed.error().Is(db::NotFound))
      logger::Warning("certificate of inbound {}: {}", inbound.Id, followed.error().Text);
  }
}

Result<void> Inbounds::followCertificates(std::int64_t id) {
  const auto lock = sources_.Locks.LockInbound(id);
  const Inbound before = TRY(store::GetInbound(sources_.Database, id));
  Inbound now = before;
  noteCertificates(now);
  if (!TryCertificates(now, nullptr))
    return {};  // the new key is still to come, and until then the old pair serves
  if (now.Enable && IsServedByCore(now.Protocol) && needsItAtOnce(before, now)) {
    logger::Info("Inbound {} gets its new certificate", now.Tag);
    const auto local = TRY(sources_.Router.RuntimeFor(std::nullopt));
    const Inbound form = TRY(runtime::BuildInboundForLocalRuntime(sources_.Database, now));
    if (const auto replaced = local->UpdateInbound(Context(), before, form); !replaced) {
      logger::Debug("New certificate on {}: {}", local->Name(), replaced.error().Text);
      hooks_.CoreMayLack("the new certificate of inbound " + now.Tag, Haste::Soon);
    }
  }
  TRY(sources_.Writer.Run([&](store::Write& write) { return store::SaveCertificates(write, now); }));
  hooks_.InvalidateSubData();
  return {};
}

}  // namespace changes
