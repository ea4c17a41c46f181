// What the routes of clients share.
#pragma once

#include "api/frame/route.h"
#include "changes/clients/fanout.h"
#include "web/hub.h"

namespace api {

// Lets the pages fetch the clients again unless nothing changed; passes the outcome on.
template <class T>
Result<T> TellPages(const Services& panel, Result<T> done) {
  if (done || done.error().Is(changes::PartlyDone)) panel.Hub.BroadcastInvalidate("clients");
  return done;
}

}  // namespace api
