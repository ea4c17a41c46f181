// The wing of outbounds from elsewhere: subscriptions, accounts at VPN providers, and tests of outbounds.
#pragma once

#include "outbounds/reality/watch.h"
#include "outbounds/subscriptions/service.h"
#include "outbounds/trials/service.h"
#include "outbounds/vpn/nord.h"
#include "outbounds/vpn/pia/service.h"
#include "outbounds/vpn/warp_rotation.h"
#include "wiring/outside.h"

namespace wiring {

struct Outbounds {
  Outbounds(Storage& storage, Servers& servers, Core& core, Outside& outside);

  core::OutboundVerdicts Verdicts;
  outbounds::Subscriptions Subscriptions;
  outbounds::OutboundTests Tests;
  outbounds::WarpService Warp;
  outbounds::WarpRotation WarpRotation;
  outbounds::NordService Nord;
  outbounds::PiaService Pia;
  outbounds::PosedSites PosedSites;
};

}  // namespace wiring
