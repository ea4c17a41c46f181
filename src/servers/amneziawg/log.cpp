#include "servers/amneziawg/log.h"

namespace servers::amneziawg {

const RelayTexts relayTexts{
    .Dialling = "amneziawgnet: dial SOCKS5 control connection",
    .DiallingUdp = "amneziawgnet: dial SOCKS5 UDP relay endpoint {}",
    .Awaiting = "amneziawgnet: read SOCKS5 {}",
    .BadVersion = "amneziawgnet: unexpected SOCKS5 version {}",
    .BadMethod = "amneziawgnet: SOCKS5 server offered unsupported auth method {}",
    .LoginRefused = "amneziawgnet: SOCKS5 auth rejected (status {})",
    .RequestRefused = "amneziawgnet: SOCKS5 request failed (reply code {})",
    .BadAddressType = "amneziawgnet: unsupported SOCKS5 address type {}",
    .ShortDatagram = "amneziawgnet: short SOCKS5 UDP reply ({} bytes)",
    .BadDatagramType = "amneziawgnet: unsupported SOCKS5 address type {}",
    .CutDatagram = "amneziawgnet: truncated SOCKS5 {} reply address",
    .BoundToName = "amneziawgnet: unparseable resolved SOCKS5 domain reply address",
    .DatagramTooLarge = "amneziawgnet: UDP packet exceeds the maximum SOCKS datagram size",
    .PendingLimit = "amneziawgnet: pending UDP packet limit reached",
    .ManyWaiting = "amneziawgnet: pending connection limit reached",
};

}  // namespace servers::amneziawg
