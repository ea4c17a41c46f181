// The template of the core's configuration, as far as the forms know it. All other members stay as they are.
import { isObject, same } from '../../../lib/records'

/** The way to a member: `['routing', 'rules', 2]`. */
export type Path = (string | number)[]

/** A rule, an outbound, a balancer: what it holds depends on the core's version. */
export type Item = Record<string, any>

export interface Config {
  inbounds?: Item[]
  outbounds?: Item[]
  routing?: Item & { rules?: Item[]; balancers?: Item[] }
  dns?: Item & { servers?: (Item | string)[] }
  [section: string]: any
}

export const lists = {
  inbounds: ['inbounds'],
  outbounds: ['outbounds'],
  rules: ['routing', 'rules'],
  balancers: ['routing', 'balancers'],
  servers: ['dns', 'servers'],
} satisfies Record<string, Path>

export const pretty = (value: unknown) => JSON.stringify(value, null, 2)
export const isBelow = (path: Path, top: Path) => top.every((step, index) => step === path[index])

export const valueAt = (record: unknown, path: Path): any => path.reduce((value: any, step) => value?.[step], record)

/** What lies on the way is made where it is missing; `undefined` takes the member away. */
export function setAt(record: Item, [step, ...rest]: Path, value: unknown) {
  if (rest.length) {
    if (value !== undefined) record[step!] ??= typeof rest[0] === 'number' ? [] : {}
    if (record[step!]) setAt(record[step!], rest, value)
  } else if (value === undefined) delete record[step!]
  else record[step!] = value
}

export const itemsOf = (config: Config, list: keyof typeof lists): any[] => valueAt(config, lists[list]) ?? []
/** Where an outbound names those through which it dials. */
export const dialersOf = ({ proxySettings, streamSettings }: Item): [Item | undefined, string][] => [
  [proxySettings, 'tag'],
  [streamSettings?.sockopt, 'dialerProxy'],
  [streamSettings?.xhttpSettings?.downloadSettings?.sockopt, 'dialerProxy'],
]
export const tagsOf = (items: Item[]): string[] => [...new Set(items.map((item) => item.tag).filter(Boolean))]

export const logsConnections = (config: Config) => (config.log?.access || 'none') !== 'none'

/** The core takes a list, or one text with commas. */
export function textsOf(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String)
  return String(value ?? '')
    .split(',')
    .filter(Boolean)
}

/** The first member that isn't the object or list that the forms take it for. */
export function misshapen(config: Config): Path | undefined {
  if (!isObject(config)) return []
  const section = ['log', 'routing', 'dns', 'policy'].find((name) => !isObject(config[name] ?? {}))
  if (section) return [section]
  for (const path of Object.values(lists)) {
    const items = valueAt(config, path) ?? []
    if (!Array.isArray(items)) return path
    const odd = items.findIndex((item) => !isObject(item) && !(path === lists.servers && typeof item === 'string'))
    if (odd >= 0) return [...path, odd]
  }
}

/** The tunnels of a WireGuard outbound, each by our private key and the server's public key. */
const tunnelsOf = ({ protocol, settings }: Item) =>
  protocol === 'wireguard'
    ? Object.values<any>(settings?.peers ?? {}).map((peer) => `${settings.secretKey} ${peer?.publicKey}`)
    : []

/** The core leaves the tunnel of a removed outbound open, and another one with the same keys can't work beside it. */
function reopensTunnel(running: Config, next: Config) {
  const after = itemsOf(next, 'outbounds')
  const removed = itemsOf(running, 'outbounds').filter((old) => !after.some((now) => same(old, now)))
  const open = removed.flatMap(tunnelsOf)
  return after.flatMap(tunnelsOf).some((tunnel) => open.includes(tunnel))
}

/**
 * A running core takes new inbounds, rules, balancers and outbounds; for the rest it restarts. With reverse clients
 * it does so for another default outbound, too: theirs could become it in the moment between the old and the new one.
 */
export function needsRestart(running: Config, next: Config, hasReverseClients: boolean) {
  const sections = 'log dns transport policy api stats reverse fakedns observatory burstObservatory metrics geodata env'
  const fixed = (config: Config) => [
    ...sections.split(' ').map((name) => config[name]),
    { ...config.routing, rules: null, balancers: null },
    hasReverseClients && config.outbounds?.[0],
  ]
  return !same(fixed(running), fixed(next)) || reopensTunnel(running, next)
}
