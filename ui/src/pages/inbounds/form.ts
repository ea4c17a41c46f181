import { api } from '../../lib/api'
import { hasText, t } from '../../lib/i18n.svelte'
import type { Inbound, InboundRow } from '../../lib/types'
import type { Field, Option, Section } from '../../parts/form'
import { freePort } from './keys'
import { protocols } from './protocols'
import { complete, certificateTexts, settled, streamSections } from './stream'

const choices = (group: string, values: string[]): Option[] =>
  values.map((value) => ({
    value,
    label: hasText(`${group}.${value}`) ? t(`${group}.${value}` as never) : value,
  }))

/** Everything that a protocol needs, so that the inbound can be saved as it stands. */
async function startProtocol(inbound: Inbound) {
  const { start, networks, securities } = protocols[inbound.protocol]!
  inbound.settings = start()
  inbound.streamSettings = networks ? { network: networks[0], security: securities?.[0] ?? 'none' } : null
  if (inbound.streamSettings) await complete(inbound.streamSettings)
  if (inbound.protocol === 'tuic') Object.assign(inbound.settings, await certificateTexts())
}

export async function newInbound(ports: number[]): Promise<Inbound> {
  const inbound: Inbound = {
    remark: '',
    enable: true,
    protocol: 'vless',
    listen: '',
    port: freePort(ports),
    tag: '',
    total: 0,
    expiryTime: 0,
    trafficReset: 'never',
    trafficResetDay: 1,
    subSortIndex: 1,
    excludeFromSub: false,
    shareAddrStrategy: 'node',
    shareAddr: '',
    disableFlow: false,
    nodeId: 0,
    settings: {},
    streamSettings: null,
    sniffing: { enabled: true, destOverride: ['http', 'tls', 'quic'], metadataOnly: false, routeOnly: false },
  }
  await startProtocol(inbound)
  return inbound
}

/** A stored inbound as the form shows it. Its clients have a page of their own; the panel keeps them at each change. */
export async function storedInbound(id: number): Promise<Inbound> {
  const { up, down, clientStats, fallbackParent, ...inbound } = await api.get<InboundRow>(`inbounds/get/${id}`)
  const { clients, ...settings } = inbound.settings ?? {}
  const stored = { ...inbound, settings, sniffing: inbound.sniffing ?? { enabled: false } }
  if (stored.streamSettings) await complete(stored.streamSettings)
  return stored
}

/** What a field left empty is no member at all. */
const given = (_: string, value: unknown) => (value === null ? undefined : value)
const text = (value: object | null) => (value ? JSON.stringify(value, given, 2) : '')

export function saveInbound(inbound: Inbound) {
  const { id, streamSettings, settings, sniffing } = inbound
  const record = {
    ...inbound,
    settings: text(settings),
    streamSettings: text(streamSettings && settled(streamSettings)),
    sniffing: text(sniffing),
  }
  return api.post<InboundRow>(id ? `inbounds/update/${id}` : 'inbounds/add', record)
}

const fits = (network: string, security: string) => security !== 'reality' || ['tcp', 'xhttp', 'grpc'].includes(network)

function top(inbound: Inbound, ports: number[]): Field<Inbound>[] {
  return [
    { key: 'remark', label: 'client.name', type: 'text', half: true },
    {
      key: 'protocol',
      label: 'inbound.protocol',
      type: 'choice',
      options: Object.keys(protocols).map((value) => ({ value, label: value })),
      half: true,
      changed: startProtocol,
    },
    {
      key: 'port',
      label: 'inbound.port',
      type: 'number',
      min: inbound.protocol === 'tun' ? 0 : 1,
      max: 65535,
      half: true,
      check: ({ port }) =>
        ports.includes(port) && !inbound.nodeId && inbound.protocol !== 'tun' ? 'inbound.portTaken' : undefined,
    },
    { key: 'total', label: 'client.quota', type: 'bytes', half: true },
  ]
}

function transport({ protocol, streamSettings }: Inbound): Section[] {
  const { networks = [], securities = [] } = protocols[protocol] ?? {}
  if (!streamSettings || (networks.length < 2 && securities.length < 2)) return []
  const { network } = streamSettings
  const fields: Field<any>[] = [
    {
      key: 'network',
      label: 'inbound.transport',
      type: 'choice',
      options: networks.map((value) => ({ value, label: value })),
      half: true,
      changed: (stream) => {
        if (!fits(stream.network, stream.security)) stream.security = 'none'
        return complete(stream)
      },
    },
    {
      key: 'security',
      label: 'inbound.security',
      type: 'choice',
      options: choices(
        'security',
        securities.filter((security) => fits(network, security)),
      ),
      half: true,
      changed: complete,
    },
  ]
  return [{ values: streamSettings, fields }]
}

const vlessKeys = (settings: any): Section => ({
  title: 'inbound.encryption',
  values: settings,
  tools: [
    {
      label: 'inbound.newKeys',
      run: async () => {
        const { auths } = await api.get<{ auths: { decryption: string; encryption: string }[] }>(
          'server/getNewVlessEnc',
        )
        const newest = auths.at(-1)
        if (newest) Object.assign(settings, { decryption: newest.decryption, encryption: newest.encryption })
      },
    },
  ],
  fields: [
    { key: 'decryption', label: 'inbound.decryption', type: 'code', required: true },
    { key: 'encryption', label: 'inbound.clientEncryption', type: 'code' },
  ],
})

const amnezia = (server: any): Section => ({
  title: 'inbound.tunnel',
  values: server,
  fields: [
    { key: 'subnetIp', label: 'inbound.subnet', type: 'code', required: true, half: true },
    { key: 'subnetCidr', label: 'inbound.prefix', type: 'number', min: 8, max: 30, half: true },
    { key: 'primaryDns', label: 'inbound.dns', type: 'code', half: true },
    { key: 'secondaryDns', label: 'inbound.dns2', type: 'code', half: true },
    { key: 'mtu', label: 'inbound.mtu', type: 'number', min: 0, max: 65535, optional: true },
    { key: 'kernelMode', label: 'inbound.kernel', type: 'switch' },
  ],
})

const sniffing = (values: any): Section => ({
  title: 'inbound.sniffing',
  values,
  fields: [
    { key: 'enabled', label: 'client.enabled', type: 'switch' },
    {
      key: 'destOverride',
      label: 'inbound.sniffed',
      type: 'choices',
      options: choices('', ['http', 'tls', 'quic', 'fakedns']),
      when: ({ enabled }) => enabled,
    },
    { key: 'routeOnly', label: 'inbound.routeOnly', type: 'switch', when: ({ enabled }) => enabled },
  ],
})

const resets = ['never', 'hourly', 'daily', 'weekly', 'monthly']
const rest = (inbound: Inbound, nodes: Option[]): Section => ({
  title: 'inbound.more',
  values: inbound,
  fields: [
    { key: 'listen', label: 'inbound.listen', hint: 'inbound.listenHint', type: 'code', half: true },
    { key: 'tag', label: 'inbound.tag', type: 'code', half: true },
    {
      key: 'nodeId',
      label: 'inbound.node',
      type: 'choice',
      options: [{ value: 0, label: t('inbound.here') }, ...nodes],
      when: ({ id }) => !id && nodes.length > 0, // an inbound never moves
    },
    { key: 'expiryTime', label: 'client.expiry', type: 'moment' },
    { key: 'trafficReset', label: 'inbound.reset', type: 'choice', options: choices('reset', resets), half: true },
    {
      key: 'trafficResetDay',
      label: 'inbound.resetDay',
      type: 'number',
      min: 1,
      max: 31,
      half: true,
      when: ({ trafficReset }) => trafficReset === 'monthly',
    },
    {
      key: 'shareAddrStrategy',
      label: 'inbound.share',
      type: 'choice',
      options: choices('share', ['node', 'listen', 'custom']),
      half: true,
      when: ({ protocol }) => protocol !== 'mtproto',
    },
    {
      key: 'shareAddr',
      label: 'inbound.shareAddress',
      type: 'code',
      required: true,
      half: true,
      when: ({ shareAddrStrategy }) => shareAddrStrategy === 'custom',
    },
    { key: 'subSortIndex', label: 'inbound.order', type: 'number', min: 1, half: true },
    { key: 'excludeFromSub', label: 'inbound.exclude', type: 'switch' },
  ],
})

/** Served by the panel, not by the core. */
const ownServers = ['mtproto', 'amneziawg', 'tuic']

export function inboundSections(inbound: Inbound, ports: number[], nodes: Option[]): Section[] {
  const { protocol, settings, streamSettings } = inbound
  const own = protocols[protocol]?.fields ?? []
  return [
    { values: inbound, fields: top(inbound, ports) },
    ...transport(inbound),
    { values: settings, fields: own },
    ...(settings?.server && protocol === 'amneziawg' ? [amnezia(settings.server)] : []),
    ...(streamSettings ? streamSections(streamSettings) : []),
    ...(protocol === 'vless' ? [vlessKeys(settings)] : []),
    ...(ownServers.includes(protocol) ? [] : [sniffing(inbound.sniffing)]),
    rest(inbound, nodes),
  ]
}
