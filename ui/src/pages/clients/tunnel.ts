function ofWireguard(link: string) {
  const { username, host, searchParams } = new URL(link.replace(/^wireguard:/, 'https:')) // else it has no parts
  const given = (name: string, key: string) => (searchParams.get(key) ? [`${name} = ${searchParams.get(key)}`] : [])
  return [
    '[Interface]',
    `PrivateKey = ${decodeURIComponent(username)}`,
    ...given('Address', 'address'),
    ...given('DNS', 'dns'),
    ...given('MTU', 'mtu'),
    '',
    '[Peer]',
    ...given('PublicKey', 'publickey'),
    ...given('PresharedKey', 'presharedkey'),
    'AllowedIPs = 0.0.0.0/0, ::/0',
    `Endpoint = ${host.includes(':', host.indexOf(']') + 1) ? host : `${host}:443`}`, // the usual port gets lost
    ...given('PersistentKeepalive', 'keepalive'),
  ].join('\n')
}

/** The configuration file for the tunnel apps that a link stands for, if it is such a link. */
export function configurationOf(link: string): string | undefined {
  if (link.startsWith('wireguard://')) return ofWireguard(link)
  if (!link.startsWith('vpn://')) return undefined
  const packed = atob(link.slice('vpn://'.length).replaceAll('-', '+').replaceAll('_', '/'))
  return new TextDecoder().decode(Uint8Array.from(packed, (letter) => letter.charCodeAt(0)))
}
