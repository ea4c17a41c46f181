export const isIPv4 = (text: string) =>
  /^\d{1,3}(\.\d{1,3}){3}$/.test(text) && text.split('.').every((part) => +part < 256)
export const isIPv6 = (text: string) =>
  /^[\da-f:.]+$/i.test(text) && text.includes(':') && URL.canParse(`http://[${text}]`)

/** An address, or a network such as "10.0.0.0/8". */
export function isPrefix(text: string) {
  const [address = '', length, rest] = text.split('/')
  const bits = isIPv4(address) ? 32 : isIPv6(address) ? 128 : -1
  return bits > 0 && rest === undefined && (length === undefined || (/^\d+$/.test(length) && +length <= bits))
}

/** "53, 443, 1000-2000", or nothing. */
export function isPortList(text: string) {
  const isRange = (range: string) => {
    const [, from, to = from] = /^\s*(\d+)(?:-(\d+))?\s*$/.exec(range) ?? []
    return Number(from) <= Number(to) && Number(to) <= 65535
  }
  return text.split(',').every((range) => !range.trim() || isRange(range))
}

const usualPorts: Record<string, number> = { 'http:': 80, 'https:': 443 }

/** Reads the address of a page, as copied from a browser; without a scheme it is HTTPS. */
export function siteOf(text: string) {
  const withScheme = /^[a-z]+:\/\//i.test(text.trim()) ? text.trim() : `https://${text.trim()}`
  if (!URL.canParse(withScheme)) return undefined
  const { protocol, hostname, port, pathname } = new URL(withScheme)
  const usualPort = usualPorts[protocol]
  if (!usualPort || !/^[^%\s]+$/.test(hostname)) return undefined // some browsers escape what can't be a name
  return { scheme: protocol.slice(0, -1), address: hostname, port: Number(port) || usualPort, path: pathname }
}
