// What can be told from a share link.
import protocols from './protocols.json'

const names: Record<string, string> = Object.assign({}, ...Object.values(protocols).map(({ link }) => link))

/** The text that a link holds in base64 behind its scheme. Throws if it holds none. */
export function unpacked(link: string) {
  const bytes = atob(
    link
      .replace(/^\w+:\/\//, '')
      .replaceAll('-', '+')
      .replaceAll('_', '/'),
  )
  return new TextDecoder().decode(Uint8Array.from(bytes, (letter) => letter.charCodeAt(0)))
}

function remarkOf(link: string): string | undefined {
  try {
    if (link.startsWith('vmess://')) return JSON.parse(unpacked(link)).ps
    if (link.startsWith('vpn://')) return /^# (.+)$/m.exec(unpacked(link))?.[1]
    return decodeURIComponent(/#(.*?)(\?serverDescription=.*)?$/.exec(link)?.[1] ?? '')
  } catch {
    return undefined // links of other servers may hold anything
  }
}

/** "VLESS · Frankfurt-anna" */
export function titleOf(link: string) {
  const scheme = link.split(':')[0]!
  return [names[scheme] ?? scheme, remarkOf(link)].filter(Boolean).join(' · ')
}

/** "example.com:443", which tells apart links of the same name. None if the link can't be read. */
export function endpointOf(link: string): string | undefined {
  try {
    if (link.startsWith('vpn://')) return /^Endpoint = (.+)$/m.exec(unpacked(link))?.[1]
    if (!link.startsWith('vmess://')) return /^\w+:\/\/[^@?#]*@([^/?#]+)/.exec(link)?.[1]
    const { add, port } = JSON.parse(unpacked(link))
    return add.includes(':') && !add.startsWith('[') ? `[${add}]:${port}` : `${add}:${port}`
  } catch {
    return undefined
  }
}

/** Whether a link or a subscription's address leads to the device that opens it. */
export function isLocal(link: string) {
  const host = /^\w+:\/\/(?:[^@/?#]*@)?(\[.*?\]|[^:/?#]*)/.exec(link)?.[1] ?? ''
  return /^((.+\.)?localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\])$/i.test(host)
}
