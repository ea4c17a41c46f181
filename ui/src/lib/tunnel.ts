import { unpacked } from './links'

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

/** The configuration file for the tunnel apps that a link stands for, if it is such a link and can be read. */
export function configurationOf(link: string): string | undefined {
  try {
    if (link.startsWith('wireguard://')) return ofWireguard(link)
    return link.startsWith('vpn://') ? unpacked(link) : undefined
  } catch {
    return undefined
  }
}

/** The apps name the interface after the file, and refuse other signs and more than 15 of them. */
export function tunnelFile(owner: string, number?: number) {
  const end = number ? `-${number}` : ''
  const name = owner.replace(/[^\w=+.-]/g, '') || 'tunnel'
  return `${name.slice(0, 15 - end.length)}${end}.conf`
}
