/*
 * Turns an inbound into the named text values that a node receives, and hashes inbounds in two
 * ways. InboundForm copies the listed fields as text, then overwrites or erases those that need
 * treatment. FingerprintOf digests such a finished form, while StateOf works on the inbound itself
 * and never sees the form's adjustments.
 */
#include "runtime/node/inbound_form.h"

#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "model/inbounds/pushed_fields.h"

namespace runtime {
namespace {

// Drops the path if the certificate or key itself is there too. Returns whether it did.
bool preferText(json::object& certificate, const char* text, const char* file) {
  // An absent or empty list of lines leaves the path alone, so a certificate that exists only as a
  // file keeps its reference.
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
  // Unchanged settings go back as the very text that came in. Serializing them anyway could
  // reorder keys, and so alter the fingerprint without any real change.
  return isChanged ? SortedJson(*stream) : streamSettings;
}

std::string textOf(const Member& member) {
  if (const auto* flag = std::get_if<bool*>(&member)) return **flag ? "true" : "false";
  if (const auto* number = std::get_if<std::int64_t*>(&member)) return std::to_string(**number);
  if (const auto* document = std::get_if<RawJson*>(&member)) return (*document)->Text;
  return *std::get<std::string*>(member);
}

}  // namespace

NodeForm InboundForm(const Inbound& inbound, const std::string& tagThere) {
  NodeForm form{{"settings", inbound.Settings.Text}, {"tag", tagThere}};
  for (const Field& field : PushedInboundFields()) form[field.Json] = textOf(field.Of(&inbound));
  // This and the lines below come after the loop, so that they have the last word over what it
  // copied.
  form["streamSettings"] = withoutFiles(inbound.StreamSettings.Text);
  const std::string strategy = Trim(inbound.ShareAddrStrategy);
  form["shareAddrStrategy"] = strategy == "custom" || strategy == "listen" ? strategy : "node";
  if (inbound.TrafficReset.empty()) form.erase("trafficReset");
  if (inbound.TrafficResetDay <= 0) form.erase("trafficResetDay");
  return form;
}

std::string FingerprintOf(const NodeForm& form) {
  std::string digests;
  for (const auto& [name, value] : form)
    if (name != "tag") digests += name + Sha256(value);
  return Sha256Hex(digests);
}

// Each value is hashed before joining, so that a remark "ab" with listen "c" differs from "a" with
// "bc". The order of the values is part of the result.
std::string StateOf(const Inbound& inbound) {
  std::string digests;
  for (const std::string& value :
       {inbound.Settings.Text, inbound.StreamSettings.Text, inbound.Sniffing.Text, inbound.Remark,
        inbound.Listen, inbound.Protocol, std::to_string(inbound.Port)})
    digests += Sha256(value);
  return Sha256Hex(digests);
}

}  // namespace runtime
