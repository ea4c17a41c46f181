#include "base/text/text.h"
#include "subscription/links/parameters.h"

namespace subscription {

bool AcceptsAny(const ClientTls& tls) { return tls.AllowInsecure || tls.IsSelfSigned; }

void ApplySecurityParams(const ClientTls& tls, LinkParams& params) {
  const bool isReality = tls.Security == "reality";
  if (!isReality && tls.Security != "tls") return;
  if (tls.ServerName) params["sni"] = *tls.ServerName;
  if (tls.Fingerprint) params["fp"] = *tls.Fingerprint;
  if (isReality) {
    SetIfGiven(params, "pbk", tls.PublicKey);
    SetIfGiven(params, "sid", tls.ShortId);
    SetIfGiven(params, "pqv", tls.Mldsa65Verify);
    params["spx"] = tls.SpiderX;
    return;
  }
  SetIfGiven(params, "alpn", Join(tls.Alpn, ","));
  SetIfGiven(params, "cs", tls.CipherSuites);
  SetIfGiven(params, "ech", tls.EchConfigList);
  SetIfGiven(params, "vcn", tls.VerifyPeerCertByName);
  SetIfGiven(params, "pcs", Join(tls.Pins, ","));
}

}  // namespace subscription
