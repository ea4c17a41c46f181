#include "runtime/node/inbound_form.h"

#include "base/encoding/hash.h"
#include "base/text/text.h"

namespace runtime {
namespace {

// Drops the path if the certificate or key itself is there too. Returns whether it did.
bool preferText(json::object& certificate, const char* text, const char* file) {
  const json::array* lines = FindArray(certificate, text);
  if (!lines || lines->empty()) return false;
  const json::value* path = certificate.if_contains(file);
  if (!path || path->is_null() || (path->is_string() && path->get_string().empty())) return false;
  certificate.erase(file);
  return true;
}

std::string withoutFiles(const std::string& streamSettings) {
  auto stream = ParseJsonObject(streamSettings);
  json::object* tls = stream ? FindObject(*stream, "tlsSettings") : nullptr;
  if (!tls) return streamSettings;
  bool isChanged = false;
  for (json::value& certificate : Elements(*tls, "certificates")) {
    if (!certificate.is_object()) continue;
    isChanged |= preferText(certificate.get_object(), "certificate", "certificateFile");
    isChanged |= preferText(certificate.get_object(), "key", "keyFile");
  }
  return isChanged ? SortedJson(*stream) : streamSettings;
}

std::string yesOrNo(bool value) { return value ? "true" : "false"; }

}  // namespace

NodeForm InboundForm(const Inbound& inbound, const std::string& tagThere) {
  const std::string strategy = Trim(inbound.ShareAddrStrategy);
  NodeForm form{
      {"total", std::to_string(inbound.Total)},
      {"remark", inbound.Remark},
      {"subSortIndex", std::to_string(inbound.SubSortIndex)},
      {"excludeFromSub", yesOrNo(inbound.ExcludeFromSub)},
      {"enable", yesOrNo(inbound.Enable)},
      {"expiryTime", std::to_string(inbound.ExpiryTime)},
      {"listen", inbound.Listen},
      {"port", std::to_string(inbound.Port)},
      {"protocol", inbound.Protocol},
      {"settings", inbound.Settings.Text},
      {"streamSettings", withoutFiles(inbound.StreamSettings.Text)},
      {"tag", tagThere},
      {"sniffing", inbound.Sniffing.Text},
      {"shareAddrStrategy", strategy == "custom" || strategy == "listen" ? strategy : "node"},
      {"shareAddr", inbound.ShareAddr},
      {"disableFlow", yesOrNo(inbound.DisableFlow)},
  };
  if (!inbound.TrafficReset.empty()) form["trafficReset"] = inbound.TrafficReset;
  if (inbound.TrafficResetDay > 0) form["trafficResetDay"] = std::to_string(inbound.TrafficResetDay);
  return form;
}

std::string FingerprintOf(const NodeForm& form) {
  std::string digests;
  for (const auto& [name, value] : form)
    if (name != "tag") digests += name + Sha256(value);
  return Sha256Hex(digests);
}

std::string StateOf(const Inbound& inbound) {
  std::string digests;
  for (const std::string& value :
       {inbound.Settings.Text, inbound.StreamSettings.Text, inbound.Sniffing.Text, inbound.Remark,
        inbound.Listen, inbound.Protocol, std::to_string(inbound.Port)})
    digests += Sha256(value);
  return Sha256Hex(digests);
}

}  // namespace runtime
