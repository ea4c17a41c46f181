import { wordsOf } from '../../../lib/parse'
import { isObject } from '../../../lib/records'
import { asLine, optionsOf } from '../../../parts/form'
import { setAt, textsOf, type Config } from './config'
import type { EntryKind } from './entry'
import { addressesMember, domainsMember, sectionOf, type Member } from './members'

const server: Member[] = [
  { key: 'address', label: 'dns.address', hint: 'dns.addressHint', type: 'code', required: true },
  { key: 'port', label: 'inbound.port', type: 'number', min: 1, max: 65535, optional: true },
  domainsMember('domains', 'dns.domains'),
  addressesMember('expectedIPs', 'dns.expected', ['*']),
  { key: 'skipFallback', label: 'dns.only', type: 'switch' },
]
export const servers: EntryKind = {
  list: 'servers',
  title: 'dns.servers',
  nth: 'dns.serverNth',
  note: 'dns.serversNote',
  add: 'dns.add',
  ordered: true,
  blank: () => ({}),
  sections: (item) => [sectionOf(item, server)],
  open: (stored) => (isObject(stored) ? stored : { address: stored }),
  close: (item) => (Object.keys(item).length > 1 ? item : item.address),
}

const hostLines = (config: Config) =>
  Object.entries(config.dns?.hosts ?? {}).map(([name, addresses]) => [name, ...textsOf(addresses)].join(' '))
function setHosts(config: Config, lines: string[]) {
  const byName = new Map<string, string[]>()
  for (const line of lines) {
    const [name = ''] = line.split(/\s/)
    byName.set(name, [...(byName.get(name) ?? []), ...wordsOf(line.slice(name.length))])
  }
  const hosts = [...byName].map(([name, to]) => [name, to.length === 1 ? to[0] : to])
  setAt(config, ['dns', 'hosts'], hosts.length ? Object.fromEntries(hosts) : undefined)
}
export const answers: Member[] = [
  {
    key: 'dns.queryStrategy',
    label: 'dns.strategy',
    type: 'choice',
    options: optionsOf(['UseIP', 'UseIPv4', 'UseIPv6', 'UseSystem']),
    whenMissing: 'UseIP',
  },
  {
    key: 'hosts',
    names: ['dns.hosts'],
    label: 'dns.hosts',
    hint: 'dns.hostsHint',
    type: 'list',
    line: asLine,
    checkEntry: (line) => (line.includes(' ') ? undefined : 'dns.hostsHint'),
    via: { get: hostLines, set: setHosts },
  },
  { key: 'dns.disableCache', label: 'dns.noCache', type: 'switch' },
]
