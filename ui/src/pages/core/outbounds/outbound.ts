import { isPrefix } from '../../../lib/addresses'
import { fingerprints, hasPath } from '../../../lib/inbounds'
import { optionsOf, swap } from '../../../parts/form'
import { disguise } from '../../inbounds/amneziawg'
import { methods } from '../../inbounds/protocols'
import { dialersOf, itemsOf, valueAt, type Item } from '../template/config'
import { draft } from '../template/draft.svelte'
import type { EntryKind } from '../template/entry'
import { sectionOf, tagMember, type Member } from '../template/members'

/** Where an outbound names its server, and its account there: the older layouts have lists for both. */
function placesOf(outbound: Item) {
  const list = ['vnext', 'servers'].find((name) => outbound.settings?.[name]?.[0])
  if (!list) return { server: 'settings', account: 'settings' }
  const server = `settings.${list}.0`
  return { server, account: ['trojan', 'shadowsocks'].includes(outbound.protocol) ? server : `${server}.users.0` }
}

export function serverOf(outbound: Item): string {
  const { address, port } = valueAt(outbound, placesOf(outbound).server.split('.')) ?? {}
  return outbound.settings?.peers?.[0]?.endpoint ?? (address && port ? `${address}:${port}` : '')
}

const code = (key: string, label: Member['label'], required = false): Member => ({ key, label, type: 'code', required })
const password = (key: string, required = false): Member => ({ ...code(key, 'password', required), verbatim: true })
const half = (member: Member): Member => ({ ...member, half: true })
const choice = (key: string, label: Member['label'], values: string[], whenMissing = ''): Member =>
  half({ key, label, type: 'choice', options: optionsOf(values), whenMissing })

const login = (account: string) => [half(code(`${account}.user`, 'login.name')), half(password(`${account}.pass`))]
/** The last is only for servers with a single client, so inbounds don't offer it. */
const ciphers = [...methods, '2022-blake3-chacha20-poly1305']

const addresses = (key: string, label: Member['label']): Member => ({
  key,
  label,
  type: 'list',
  checkEntry: (text) => (isPrefix(text) && text.includes('/') ? undefined : 'fault.entryNetwork'),
})
const number = (key: string, label: Member['label'], min: number): Member => ({
  key,
  label,
  type: 'number',
  min,
  max: 65535,
  optional: true,
})

interface Protocol {
  /** The settings that a new outbound begins with. */
  start?: Item
  /** It leads to a server; these are the fields of the account there. */
  account?: (place: string) => Member[]
  members?: Member[]
}

const protocols: Record<string, Protocol> = {
  freedom: {
    members: [choice('settings.domainStrategy', 'routing.domains', ['AsIs', 'UseIP', 'UseIPv4', 'UseIPv6'], 'AsIs')],
  },
  blackhole: {},
  vless: {
    start: { encryption: 'none' },
    account: (place) => [
      code(`${place}.id`, 'client.uuid', true),
      choice(`${place}.flow`, 'client.flow', ['', 'xtls-rprx-vision']),
      half(code(`${place}.encryption`, 'inbound.method', true)),
    ],
  },
  vmess: { account: (place) => [code(`${place}.id`, 'client.uuid', true)] },
  trojan: { account: (place) => [password(`${place}.password`, true)] },
  shadowsocks: {
    start: { method: 'aes-128-gcm' },
    account: (place) => [
      choice(`${place}.method`, 'inbound.method', ciphers),
      half(password(`${place}.password`, true)),
    ],
  },
  socks: { account: login },
  http: { account: login },
  wireguard: {
    members: [
      code('settings.peers.0.endpoint', 'fallbacks.dest', true),
      code('settings.peers.0.publicKey', 'inbound.publicKey', true),
      code('settings.secretKey', 'inbound.secretKey', true),
      { key: 'settings.address', label: 'client.tunnelAddresses', type: 'list' },
    ],
  },
  amneziawg: {
    start: { peers: [{ allowedIPs: ['0.0.0.0/0', '::/0'], keepAlive: 25 }] },
    members: [
      code('settings.peers.0.endpoint', 'fallbacks.dest', true),
      code('settings.peers.0.publicKey', 'inbound.publicKey', true),
      code('settings.peers.0.presharedKey', 'client.sharedKey'),
      code('settings.secretKey', 'inbound.secretKey', true),
      addresses('settings.address', 'client.tunnelAddresses'),
      addresses('settings.peers.0.allowedIPs', 'outbound.networks'),
      half(code('settings.dns', 'inbound.dns')),
      half(number('settings.mtu', 'inbound.mtu', 576)),
      half(number('settings.peers.0.keepAlive', 'client.keepAlive', 0)),
      half(number('settings.listenPort', 'outbound.localPort', 0)),
    ],
  },
  dns: {},
}

function protocolMembers(outbound: Item): Member[] {
  const { account, members = [] } = protocols[outbound.protocol] ?? {}
  if (!account) return members
  const places = placesOf(outbound)
  return [
    half(code(`${places.server}.address`, 'dns.address', true)),
    { key: `${places.server}.port`, label: 'inbound.port', type: 'number', min: 1, max: 65535, half: true },
    ...account(places.account),
  ]
}

/** A server passes for a computer, with a browser that others have, too. */
const browsers = fingerprints.filter((name) => !['ios', 'android', 'randomized'].includes(name))

function streamMembers({ streamSettings }: Item): Member[] {
  const { network, security } = streamSettings ?? {}
  const transport = `streamSettings.${network}Settings`
  const secured = `streamSettings.${security}Settings`
  const members = [
    choice('streamSettings.network', 'inbound.transport', ['tcp', 'ws', 'grpc', 'httpupgrade', 'xhttp'], 'tcp'),
    choice('streamSettings.security', 'inbound.security', ['none', 'tls', 'reality'], 'none'),
  ]
  if (network === 'grpc') members.push(code(`${transport}.serviceName`, 'stream.service'))
  if (hasPath(network))
    members.push(half(code(`${transport}.host`, 'stream.host')), half(code(`${transport}.path`, 'stream.path')))
  if (['tls', 'reality'].includes(security))
    members.push(
      half(code(`${secured}.serverName`, 'tls.name')),
      choice(`${secured}.fingerprint`, 'reality.fingerprint', browsers, 'chrome'),
    )
  if (security === 'reality')
    members.push(code(`${secured}.publicKey`, 'inbound.publicKey'), code(`${secured}.shortId`, 'outbound.shortId'))
  return members
}

/** Settings of one protocol mean nothing to another. */
const protocolMember: Member = {
  ...choice('protocol', 'inbound.protocol', Object.keys(protocols)),
  changed(outbound, before) {
    if (swap(outbound, ['settings', 'streamSettings'], before, outbound.protocol)) return
    outbound.settings = { ...protocols[outbound.protocol]?.start }
    if (!protocols[outbound.protocol]?.account) delete outbound.streamSettings
  },
}

function rename(from: string, to: string) {
  const follow = (holder: Item | undefined, key: string | number) => holder?.[key] === from && (holder[key] = to)
  const followAll = (tags: unknown) => Array.isArray(tags) && tags.forEach((_, index) => follow(tags, index))
  const { config } = draft
  for (const rule of itemsOf(config, 'rules')) follow(rule, 'outboundTag')
  for (const balancer of itemsOf(config, 'balancers')) {
    follow(balancer, 'fallbackTag')
    followAll(balancer.selector)
  }
  for (const outbound of itemsOf(config, 'outbounds'))
    for (const [holder, key] of dialersOf(outbound)) follow(holder, key)
  for (const observatory of [config.observatory, config.burstObservatory]) followAll(observatory?.subjectSelector)
}

export const outbounds: EntryKind = {
  list: 'outbounds',
  title: 'menu.outbound',
  nth: 'outbound.nth',
  note: 'outbounds.note',
  add: 'outbound.add',
  ordered: true,
  blank: () => ({ tag: '', protocol: 'freedom', settings: {} }),
  sections: (outbound, old) => [
    sectionOf(outbound, [
      tagMember(old, itemsOf(draft.config, 'outbounds')),
      protocolMember,
      ...protocolMembers(outbound),
    ]),
    sectionOf(outbound, protocols[outbound.protocol]?.account ? streamMembers(outbound) : []),
    ...(outbound.protocol === 'amneziawg' && outbound.settings
      ? [{ title: 'awg.disguise' as const, values: outbound.settings, fields: disguise }]
      : []),
  ],
  changed(outbound, old) {
    const gone = old?.tag && !draft.outboundTags.includes(old.tag)
    if (!gone) return
    rename(old.tag, outbound.tag)
    draft.noteRenamed(old.tag, outbound.tag)
  },
}
