// An inbound on its way from the panel into the form, and back. Its clients never come along: they have a page of
// their own, and the panel keeps them at each change.
import { api, ApiError, type Stored } from '../../lib/api'
import { t } from '../../lib/i18n.svelte'
import { hasClients } from '../../lib/inbounds'
import { live } from '../../lib/live.svelte'
import { withoutComments } from '../../lib/parse'
import type { Inbound, InboundRow } from '../../lib/types'
import { newSubnet } from './amneziawg'
import { freePort, newTunnelKey } from './keys'
import { protocols } from './protocols'
import { certificateTexts, settled, startSecurity, startTransport } from './stream'

const readInbounds = async () => (await api.get<InboundRow[] | null>('inbounds/list/slim', { bare: 1 })) ?? []
export const listInbounds = () => live.countFrom(readInbounds(), (inbounds) => ({ inbounds }))

/** Everything that a protocol needs, so that the inbound can be saved as it stands. */
export async function startProtocol(inbound: Inbound) {
  const { start, networks, securities } = protocols[inbound.protocol]!
  inbound.settings = start()
  inbound.streamSettings = networks ? { network: networks[0], security: securities?.[0] ?? 'none' } : null
  const { protocol, settings, streamSettings, nodeId } = inbound // another may be chosen while this one waits
  if (streamSettings) {
    startTransport(streamSettings)
    await startSecurity(streamSettings, nodeId)
  }
  // What was typed meanwhile stays.
  const fill = (values: any, made: object) => Object.assign(values, { ...made, ...values })
  if (protocol === 'tuic') fill(settings, await certificateTexts(nodeId))
  if (protocol === 'wireguard') fill(settings, { secretKey: await newTunnelKey() })
  if (protocol === 'amneziawg') fill(settings.server, { privateKey: await newTunnelKey() })
}

export async function newInbound(ports: number[], nodeId?: number): Promise<Inbound> {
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
    nodeId,
    settings: {},
    streamSettings: null,
    sniffing: { enabled: true, destOverride: ['http', 'tls', 'quic'], metadataOnly: false, routeOnly: false },
  }
  await startProtocol(inbound)
  return inbound
}

function forForm({ up, down, clientCount, clientStats, fallbackParent, ...inbound }: InboundRow): Inbound {
  return { ...inbound, settings: inbound.settings ?? {} }
}

/** As it is now, which the list may not know yet. */
export async function storedInbound(id: number): Promise<Stored<Inbound>> {
  const { record, state } = await api.getStored<InboundRow>(`inbounds/get/${id}`, { bare: 1 })
  return { record: forForm(record), state }
}

/** JSON may have been written for the core, and only a new inbound may bring its clients along. */
export async function readInbound(data: string, id?: number): Promise<Inbound> {
  JSON.parse(withoutComments(data)) // whatever is no JSON is told in the form's own words
  const inbound = forForm(await api.post<InboundRow>('inbounds/read', { data }))
  if (id && inbound.settings.clients?.length) throw new ApiError(t('inbound.clientsElsewhere'))
  return { ...inbound, id }
}

/** One like it on another port and in another tunnel, without its clients. */
export async function copyOfInbound(id: number, ports: number[]): Promise<Inbound> {
  const { record: inbound } = await storedInbound(id)
  if (inbound.protocol === 'amneziawg') inbound.settings.server.subnetIp = newSubnet()
  return { ...inbound, id: undefined, tag: '', port: freePort(ports) }
}

const text = (value: object | null) => (value ? JSON.stringify(value, null, 2) : '')

/** `stored` is what it replaces; without an id the inbound is new. Answers with its id. */
export async function saveInbound(inbound: Inbound, stored: Inbound, state?: string): Promise<number> {
  const { settings, streamSettings, sniffing } = inbound
  const clients = hasClients(inbound.protocol) ? { clients: [] } : {}
  const record = {
    ...inbound,
    id: stored.id,
    settings: text({ ...clients, ...settings }),
    streamSettings: text(streamSettings && settled(streamSettings, stored.id && stored.streamSettings)),
    sniffing: text(sniffing),
  }
  if (!stored.id) return (await api.post<{ id: number }>('inbounds/add', record)).id
  await api.post(`inbounds/update/${stored.id}`, record, { bare: 1, state })
  return stored.id
}
