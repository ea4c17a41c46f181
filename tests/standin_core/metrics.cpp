/*
 * Serves a JSON page over plain HTTP. ServeMetrics opens the listener in the caller's thread, so
 * that a bad address or a failed listen comes back as an error; a detached thread then answers
 * clients one after another, with one response per connection. The counters come from Core, the
 * other values and any ordered status from Control.
 */
#include "standin_core/metrics.h"

#include <thread>

namespace standin {
namespace {

json::value pageOf(Core& core, const Control& control) {
  json::object page{{"observatory", control.Get("observatory")}, {"memstats", control.Get("memstats")}};
  if (page["observatory"].is_null()) page["observatory"] = json::object();
  if (page["memstats"].is_null()) {
    json::array pauses(256, json::value(40'000));
    page["memstats"] = {{"HeapAlloc", 8 << 20},
                        {"Sys", 24 << 20},
                        {"HeapObjects", 60'000},
                        {"NumGC", 4},
                        {"PauseNs", pauses}};
  }
  // This reference points into page, so no member may be added to page while it is in use.
  json::object& stats = page["stats"].emplace_object();
  for (const auto& [name, value] : core.Counters()) stats[name] = value;
  return page;
}

void answer(const Socket& client, Core& core, Control& control) {
  std::string request;
  // Reads up to the blank line that ends the headers, or until the client stops sending.
  for (char c; !request.ends_with("\r\n\r\n") && client.Read(&c, 1);) request += c;
  const auto order = control.Take("metrics");
  // An order's code goes before the check of the path; the body is the same for each status.
  const int status = order ? order->Code : request.starts_with("GET /debug/vars ") ? 200 : 404;
  const std::string body = CompactJson(pageOf(core, control));
  client.Write(
      fmt::format("HTTP/1.1 {} -\r\nContent-Type: application/json\r\nContent-Length: {}\r\n"
                  "Connection: close\r\n\r\n{}",
                  status, body.size(), body));
}

}  // namespace

Result<void> ServeMetrics(const std::string& address, Core& core, Control& control) {
  // The last colon counts, since an IPv6 host has colons of its own.
  const std::size_t colon = address.rfind(':');
  if (colon == address.npos) return Fail("address {}: missing port in address", address);
  auto listener = std::make_shared<Socket>(
      TRY(Listen(Network::Tcp, address.substr(0, colon), std::atoll(&address[colon + 1]), Sharing::Alone)));
  // The copied pointer keeps the listener alive after the return. Core and control are held by
  // reference and must outlive the thread, so run makes its core static, as main does its control.
  std::thread([listener, &core, &control] {
    while (const Socket client = Accept(*listener)) answer(client, core, control);
  }).detach();
  return {};
}

}  // namespace standin
