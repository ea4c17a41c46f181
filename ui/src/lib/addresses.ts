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
