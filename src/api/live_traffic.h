// The traffic figures that open pages get every few seconds.
#pragma once

#include "api/frame/hub.h"
#include "wiring/wings.h"

namespace api {

// Sends the messages "traffic", "client_stats" and "outbounds". Does nothing while no page is open. A panel
// with very many clients sends the figures of the active ones only, and so does any panel to pages that want
// brief news (api/frame/hub.h). Logs its failures.
void PushTraffic(wiring::Wings& wings, Hub& hub, const changes::TrafficNews& news);

// Sends the messages "traffic" and "client_stats" with the figures of clients that the panel's own servers
// have counted. On a large panel, PushTraffic leaves them out.
void PushServerTraffic(wiring::Storage& storage, Hub& hub, const changes::ServerNews& news);

// Like PushTraffic, for what nodes have reported. Sends the messages "traffic" and "client_stats".
void PushNodeTraffic(wiring::Wings& wings, Hub& hub, const nodes::NodeTrafficNews& news);

}  // namespace api
