// What the handlers of the API may use. All of it outlives every request.
#pragma once

#include <chrono>
#include <functional>

#include "base/json/json.h"
#include "base/time/time.h"

// A handler's file includes the headers of the wings that it uses.
namespace wiring {
struct Access;
struct Changes;
struct Control;
struct Core;
struct Host;
struct Nodes;
struct Notify;
struct Outbounds;
struct Runtime;
struct Servers;
struct Storage;
struct Subscriptions;
struct Upkeep;
struct Wings;
}  // namespace wiring
namespace db {
class Handle;
}  // namespace db
namespace web {
class Languages;
class Sessions;
}  // namespace web

namespace api {

class Hub;
class Repeats;

struct Services {
  Services(wiring::Wings& wings, wiring::Notify& notify, const web::Sessions& sessions, api::Hub& hub,
           api::Repeats& repeats);

  wiring::Storage& Storage;
  wiring::Access& Access;
  wiring::Servers& Servers;
  wiring::Core& Core;
  wiring::Changes& Changes;
  wiring::Control& Control;
  wiring::Host& Host;
  wiring::Outbounds& Outbounds;
  wiring::Runtime& Runtime;
  wiring::Nodes& Nodes;
  wiring::Subscriptions& Subscriptions;
  wiring::Upkeep& Upkeep;
  wiring::Notify& Notify;

  const web::Languages& Languages;
  const web::Sessions& Sessions;
  api::Hub& Hub;
  api::Repeats& Repeats;
  const Clock Now;

  // Schedules a restart of the web server and returns at once.
  std::function<void(std::chrono::milliseconds delay)> RestartPanel;
};

}  // namespace api
