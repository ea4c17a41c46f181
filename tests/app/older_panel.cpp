/*
 * Passes requests on to a real panel and its answers back, and takes the forgotten keys out of
 * both on the way. Bodies may be JSON or forms, so each is parsed, filtered and written anew, and
 * its head is adjusted to the new length. The tests change the set of keys while connections are
 * served, so a mutex guards it.
 */
#include "app/older_panel.h"

#include <regex>

#include "runtime/node/api.h"
#include "support/http_client.h"
#include "web/http.h"

namespace test {
namespace {

// Without what newer panels can do with a body, and its checksum.
std::string withBody(const std::string& head, const std::string& body) {
  static const std::regex others(
      "\r\n(Accept-Encoding|Content-Length|X-Config-Sha256|X-kor-Node-Caps):[^\r]*", std::regex::icase);
  return fmt::format("{}\r\nContent-Length: {}\r\n\r\n{}", std::regex_replace(head, others, ""), body.size(),
                     body);
}

}  // namespace

// The server is the last member, so it starts when the others are ready and ends before they do.
OlderPanel::OlderPanel(std::uint16_t port) : port_(port), server_([this](Peer& peer) { serve(peer); }) {}

void OlderPanel::Forget(std::set<std::string> keys) {
  const std::lock_guard lock(mutex_);
  unknown_ = std::move(keys);
}

void OlderPanel::serve(Peer& peer) {
  Line line(port_);
  while (const auto request = peer.ReadRequest()) {
    // Adds 1 for a push and 0 for anything else.
    Pushes += request->starts_with("POST /panel/api/inbounds/update");
    const auto end = request->find("\r\n\r\n");
    line.Send(withBody(request->substr(0, end), older(request->substr(end + 4))));
    const Answer answer = line.ReadAnswer();
    // Without an answer from the panel the connection ends here.
    if (!answer.Status) return;
    peer.Write(withBody(answer.Head.substr(0, answer.Head.find("\r\n\r\n")), older(answer.Body)));
  }
}

std::string OlderPanel::older(const std::string& body) {
  // The lock is held for the whole body. The functions named without rely on it and must not lock
  // again.
  const std::lock_guard lock(mutex_);
  return unknown_.empty() ? body : without(body);
}

std::string OlderPanel::without(const std::string& body) const {
  if (auto value = ParseJson(body)) return CompactJson(without(*std::move(value)));
  runtime::NodeForm form;
  // In a form, settings is itself JSON text and is filtered like a body.
  for (const auto& [name, value] : web::ParseForm(body))
    if (!unknown_.contains(name)) form[name] = name == "settings" ? without(value) : value;
  return runtime::FormBody(form).Text;
}

json::value OlderPanel::without(json::value value) const {
  if (json::array* list = value.if_array())
    for (json::value& element : *list) element = without(std::move(element));
  if (json::object* object = value.if_object()) {
    // Only objects that look like a client or an inbound lose keys. The same key elsewhere stays.
    if (object->contains("email") || object->contains("streamSettings"))
      for (const std::string& key : unknown_) object->erase(key);
    if (object->contains("panelVersion")) (*object)["panelVersion"] = "0.1";
    for (auto& member : *object) member.value() = without(std::move(member.value()));
  }
  return value;
}

}  // namespace test
