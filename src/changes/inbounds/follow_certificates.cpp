#include "base/logging/logger.h"
#include "base/text/text.h"
#include "changes/inbounds/certificates.h"
#include "changes/inbounds/inbounds.h"
#include "core/program/process.h"
#include "db/record.h"
#include "model/inbounds/certificates.h"
#include "model/protocols.h"
#include "runtime/forms.h"
#include "store/inbounds/rows.h"

// What is stored of an inbound's certificates is what its server shows, and not what lies on the disk. The
// core reads the files again once an hour. That will do for an ordinary renewal, after which apps accept the
// old certificate as well as the new one; both count as the same here. Otherwise the core gets the inbound
// anew before anybody is told of the new certificate. That ends connections over gRPC and UDP, so it is done
// only then.
//
// The core never looks again at files that it couldn't read once. So those who had such files are in
// `unread_` until they get their inbound anew.
//
// A core that starts reads all files, so what they hold is noted just before. A file that is replaced in
// between counts as renewed while the core runs.

namespace changes {
namespace {

using net::ServedCertificate;

constexpr UnixMs untilCoreReads = 60 * 60 * 1000;

// Whether apps that are told of `next` accept a server that shows `shown` until the core has read the files.
bool passesFor(const ServedCertificate& shown, const ServedCertificate& next, UnixMs now) {
  if (!next.IsTrusted || next.NotAfter <= now) return shown.Sha256 == next.Sha256;  // they accept no other
  const auto isShown = [&](const std::string& name) { return shown.IsFor(name); };
  return shown.IsTrusted && shown.NotAfter > now + untilCoreReads && std::ranges::all_of(next.Names, isShown);
}

bool passesFor(const Inbound& before, const Inbound& now, UnixMs moment) {
  const auto shown = CertificatesOf(before), next = CertificatesOf(now);
  for (std::size_t i = 0; i < std::min(shown.size(), next.size()); ++i)
    if (!passesFor(shown[i], next[i], moment)) return false;
  return true;
}

// Whether every page tells that a new certificate should be there by now.
bool isRenewalDue(const Inbound& inbound, UnixMs now) {
  return std::ranges::any_of(CertificatesOf(inbound),
                             [now](const ServedCertificate& shown) { return shown.RenewBy <= now; });
}

}  // namespace

// Leaves what is noted if the certificates can't be read, as while a file is missing: the server goes on with
// what it has.
void Inbounds::noteCertificates(Inbound& inbound) const {
  const auto shown = ReadCertificates(inbound, sources_.Certificates);
  if (!shown.empty()) SetCertificates(inbound, shown, clock_());
}

void Inbounds::FollowCertificates() {
  const auto inbounds = store::GetOwnCertificates(sources_.Database);
  if (logger::WarnIfFailed(inbounds, "certificates of inbounds")) return;
  std::map<std::string, std::vector<std::string>> inboundsWith;  // by what is wrong; many share a certificate
  for (const Inbound& inbound : *inbounds) {
    if (!HasReadableCertificates(inbound)) {
      const auto unread = unread_.Lock();
      unread->insert(inbound.Id);
    }
    Inbound now = inbound;
    noteCertificates(now);
    if (now.Certificates == inbound.Certificates) continue;
    const UnixMs moment = clock_();
    if (ReadsCertificatesOnce(inbound) && passesFor(inbound, now, moment) && !isRenewalDue(inbound, moment))
      continue;
    const auto followed = followCertificates(inbound.Id);
    if (!followed && !followed.error().Is(db::NotFound))
      inboundsWith[followed.error().Text].push_back(fmt::format("inbound {}", Quoted(inbound.Tag)));
  }
  std::vector<std::string> troubles;
  for (const auto& [reason, inbounds] : inboundsWith)
    troubles.push_back(fmt::format("{}: {}", Join(inbounds, ", "), reason));
  const std::string trouble = Join(troubles, "\n");
  if (!trouble.empty() && trouble != certificateTrouble_.Get())
    logger::Warning("new certificate: {}", trouble);
  certificateTrouble_.Set(trouble);
}

// One write takes the place of the inbounds' locks, whose holders may wait for the core.
void Inbounds::NoteCertificates() {
  std::set<std::int64_t> unread;
  bool hasNews = false;
  const auto noted = sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    for (const Inbound& inbound : TRY(store::GetOwnCertificates(write))) {
      if (!IsServedByCore(inbound.Protocol)) continue;
      if (!CheckRenewedCertificates(inbound)) {
        unread.insert(inbound.Id);
        continue;
      }
      Inbound now = inbound;
      noteCertificates(now);
      if (now.Certificates == inbound.Certificates) continue;
      TRY(store::SaveCertificates(write, now));
      hasNews = true;
    }
    return {};
  });
  if (logger::WarnIfFailed(noted, "certificates of the starting core")) return;
  unread_.Set(std::move(unread));
  if (hasNews) hooks_.InvalidateSubData();
}

Result<void> Inbounds::followCertificates(std::int64_t id) {
  const auto lock = sources_.Locks.LockInbound(id);
  const Inbound before = TRY(store::GetInbound(sources_.Database, id));
  Inbound now = before;
  noteCertificates(now);
  TRY(CheckRenewedCertificates(now));
  if (!IsServedByCore(now.Protocol)) sources_.Router.ApplyLocalServer(id);
  else if (now.Enable &&
           (ReadsCertificatesOnce(now) || unread_.Get().contains(id) || !passesFor(before, now, clock_())))
    TRY(replaceCertificates(before, now));
  {
    const auto unread = unread_.Lock();
    unread->erase(id);
  }
  TRY(sources_.Writer.Run([&](store::Write& write) { return store::SaveCertificates(write, now); }));
  hooks_.InvalidateSubData();
  return {};
}

// A core that isn't running reads the files when it starts.
Result<void> Inbounds::replaceCertificates(const Inbound& before, const Inbound& now) {
  const auto local = TRY(sources_.Router.RuntimeFor(std::nullopt));
  const Inbound form = TRY(runtime::BuildInboundForLocalRuntime(sources_.Database, now));
  const auto replaced = local->UpdateInbound(Context(), before, form);
  if (!replaced && !replaced.error().Is(core::XrayNotRunning)) {
    hooks_.CoreMayLack("inbound " + now.Tag, Haste::Soon);
    return replaced;
  }
  logger::Info("Inbound {} has got its new certificate", now.Tag);
  return {};
}

}  // namespace changes
