import { api, type Refusal } from '../../lib/api'
import { t } from '../../lib/i18n.svelte'
import { hasClients, isOwnServer, resetsOnDay, trafficResets } from '../../lib/inbounds'
import { ownNodes } from '../../lib/nodes'
import type { Inbound } from '../../lib/types'
import { below, blamed, optionsOf, swap, wordsAt, type Field, type Section } from '../../parts/form'
import { serverSections } from './amneziawg'
import { warnOfEncryption, warnOfProtocol, warnOfSecurity, warnOfTransport } from './apps'
import { startProtocol } from './inbound'
import { protocols } from './protocols'
import {
  admittedApps,
  changeSecurity,
  changeTransport,
  fits,
  followNode,
  isInClear,
  lostReality,
  streamSections,
} from './stream'

/** Transports that the core advises against. */
const outdated = ['ws', 'grpc', 'httpupgrade']

/** Whether it listens at a port, and not at a socket in the file system or as an interface. */
const needsPort = ({ protocol, listen }: Inbound) => protocol !== 'tun' && !/^[/@]/.test(listen)

/** Only a new inbound can go to any server. */
function server(inbound: Inbound): Field<Inbound>[] {
  if (inbound.id || !ownNodes().length) return []
  const nodes = ownNodes().map(({ id, name }) => ({ value: id, label: name }))
  return [
    {
      key: 'nodeId',
      label: 'node',
      type: 'choice',
      options: [{ value: 0, label: t('node.here') }, ...nodes],
      via: { get: ({ nodeId }) => nodeId ?? 0, set: (inbound, id) => (inbound.nodeId = id || undefined) },
      check: ({ nodeId, protocol }) => (nodeId && !hasClients(protocol) ? 'node.protocolFault' : undefined),
      changed: followNode,
    },
  ]
}

function top(inbound: Inbound): Field<Inbound>[] {
  return [
    ...server(inbound),
    { key: 'remark', label: 'client.name', type: 'text', half: true },
    {
      key: 'protocol',
      label: 'inbound.protocol',
      type: 'choice',
      options: optionsOf(Object.keys(protocols)),
      half: true,
      warn: warnOfProtocol,
      changed: (inbound, before) =>
        swap(inbound, ['settings', 'streamSettings'], before, inbound.protocol) || startProtocol(inbound),
    },
    {
      key: 'port',
      label: 'inbound.port',
      type: 'number',
      min: needsPort(inbound) ? 1 : 0,
      max: 65535,
      half: true,
      refusals: { taken: 'port.taken', busy: 'port.busy' },
    },
    { key: 'total', label: 'client.quota', hint: 'client.addressesHint', type: 'bytes', half: true },
  ]
}

function transport(inbound: Inbound): Section[] {
  const { protocol, streamSettings, nodeId } = inbound
  const { networks = [], securities = [] } = protocols[protocol] ?? {}
  if (!streamSettings || (networks.length < 2 && securities.length < 2)) return []
  const { network } = streamSettings
  const fields: Field<any>[] = [
    {
      key: 'network',
      label: 'inbound.transport',
      type: 'choice',
      options: optionsOf(networks),
      half: true,
      warn: ({ network }) => [
        warnOfTransport(protocol, network),
        outdated.includes(network) ? 'stream.outdated' : undefined,
      ],
      changed: (stream, before) => changeTransport(stream, before as string, nodeId),
    },
    {
      key: 'security',
      label: 'inbound.security',
      type: 'choice',
      options: optionsOf(
        securities.filter((security) => fits(network, security)),
        'security',
      ),
      half: true,
      warn: (stream) => {
        if (isInClear(inbound)) return 'security.clear'
        return [lostReality(stream) ? 'reality.unfit' : undefined, warnOfSecurity(protocol, stream)]
      },
      changed: (stream) => changeSecurity(stream, nodeId),
    },
    ...admittedApps(streamSettings),
  ]
  return [{ values: streamSettings, fields }]
}

const vlessKeys = (settings: any): Section => ({
  title: 'inbound.encryption',
  values: settings,
  summary: ['encryption'],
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
    {
      key: 'decryption',
      label: 'inbound.decryption',
      type: 'code',
      example: 'none',
    },
    { key: 'encryption', label: 'inbound.clientEncryption', type: 'code', warn: warnOfEncryption },
  ],
})

const sniffing = (inbound: Inbound): Section => ({
  title: 'inbound.sniffing',
  values: inbound,
  summary: ['destOverride', 'routeOnly'],
  fields: below('sniffing', [
    { key: 'enabled', label: 'client.enabled', type: 'switch' },
    {
      key: 'destOverride',
      label: 'inbound.sniffed',
      type: 'choices',
      options: optionsOf(['http', 'tls', 'quic', 'fakedns']),
      when: ({ enabled }) => enabled,
    },
    { key: 'routeOnly', label: 'inbound.routeOnly', type: 'switch', when: ({ enabled }) => enabled },
  ]),
})

const isShared = ({ protocol }: Inbound) => hasClients(protocol)
const rest = (inbound: Inbound, takenTags: string[]): Section => ({
  title: 'inbound.more',
  values: inbound,
  summary: ['listen', 'expiryTime', 'trafficReset', 'shareAddr', 'excludeFromSub'],
  fields: [
    {
      key: 'listen',
      label: 'inbound.listen',
      hint: 'inbound.listenHint',
      type: 'code',
      half: true,
      refusals: { format: 'fault.address', foreign: 'fault.foreignAddress' },
    },
    {
      key: 'tag',
      label: 'inbound.tag',
      type: 'code',
      half: true,
      check: ({ tag }) => (takenTags.includes(tag) ? 'problem.sameTag' : undefined),
    },
    { key: 'expiryTime', label: 'client.expiry', type: 'moment' },
    {
      key: 'trafficReset',
      label: 'inbound.reset',
      type: 'choice',
      options: optionsOf(trafficResets, 'reset'),
      half: true,
    },
    {
      key: 'trafficResetDay',
      label: 'inbound.resetDay',
      type: 'number',
      min: 1,
      max: 31,
      half: true,
      when: resetsOnDay,
    },
    {
      key: 'shareAddrStrategy',
      label: 'inbound.share',
      type: 'choice',
      options: optionsOf(['node', 'listen', 'custom'], 'share'),
      half: true,
      when: ({ protocol }) => hasClients(protocol) && protocol !== 'mtproto',
    },
    {
      key: 'shareAddr',
      label: 'inbound.shareAddress',
      type: 'code',
      required: true,
      half: true,
      refusals: { format: 'inbound.shareFault' },
      when: ({ shareAddrStrategy }) => shareAddrStrategy === 'custom',
    },
    { key: 'subSortIndex', label: 'inbound.order', type: 'number', min: -9999, half: true, when: isShared },
    { key: 'excludeFromSub', label: 'inbound.exclude', type: 'switch', when: isShared },
    { key: 'disableFlow', label: 'inbound.noFlow', type: 'switch', when: ({ protocol }) => protocol === 'vless' },
  ],
})

/** The panel doesn't refuse a tag that is taken: it gives the inbound another. */
export function inboundSections(inbound: Inbound, takenTags: string[]): Section[] {
  const { protocol, settings, streamSettings, nodeId } = inbound
  const { fields = [], rare = [] } = protocols[protocol] ?? {}
  return [
    { values: inbound, fields: top(inbound) },
    ...transport(inbound),
    { values: settings, fields },
    ...(rare.length ? [{ title: 'settings.rare' as const, values: settings, fields: rare }] : []),
    ...(settings?.server && protocol === 'amneziawg' ? serverSections(settings.server) : []),
    ...(streamSettings ? streamSections(streamSettings, nodeId) : []),
    ...(protocol === 'vless' ? [vlessKeys(settings)] : []),
    ...(isOwnServer(protocol) ? [] : [sniffing(inbound)]),
    rest(inbound, takenTags),
  ].filter(({ values }) => values) // JSON that was edited by hand may lack any part
}

/** Why the panel has refused an inbound, for where no form has it. */
export function wordsFor(inbound: Inbound, refusal: Refusal) {
  const fields: Field<any>[] = [...top(inbound), ...rest(inbound, []).fields]
  const field = blamed(fields, refusal)
  return field ? wordsAt(field, inbound, refusal) : refusal.reason
}
