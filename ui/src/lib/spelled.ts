const names = `AmneziaWG Blackhole BitTorrent DNS Freedom gRPC HTTP HTTPUpgrade Hysteria Loopback MASQUE Mixed MTProto
  QUIC RAW REALITY Shadowsocks SOCKS TCP TLS Trojan TUIC TUN Tunnel UDP VLESS VMess WireGuard WS XDrive XHTTP`
const written = new Map(names.split(/\s+/).map((name) => [name.toLowerCase(), name]))
written.set('kcp', 'mKCP').set('tcp,udp', 'TCP, UDP')

/** A protocol or transport as people write it: "VLESS". The panel and its core have it in small letters. */
export const spelled = (name: string) => written.get(name) ?? name
