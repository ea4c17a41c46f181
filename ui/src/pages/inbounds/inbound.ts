// An inbound on its way from the panel into the form, and back. Its clients never come along: they have a page of
// their own, and the panel keeps them at each change.
import { api, type Stored } from '../../lib/api'
import { hasClients } from '../../lib/inbounds'
import { live } from '../../lib/live.svelte'
import type { Inbound, InboundRow } from '../../lib/types'
import { freePort } from './keys'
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
  if (protocol === 'tuic') Object.assign(settings, await certificateTexts(nodeId))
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

/** As it is now, which the list may not know yet. */
export async function storedInbound(id: number): Promise<Stored<Inbound>> {
  const { record, state } = await api.getStored<InboundRow>(`inbounds/get/${id}`, { bare: 1 })
  const { up, down, clientCount, clientStats, fallbackParent, ...inbound } = record
  return { record: { ...inbound, settings: inbound.settings ?? {} }, state }
}

/** One like it on another port, without its clients. */
export async function copyOfInbound(id: number, ports: number[]): Promise<Inbound> {
  const { record: inbound } = await storedInbound(id)
  return { ...inbound, id: undefined, tag: '', port: freePort(ports) }
}

const text = (value: object | null) => (value ? JSON.stringify(value, null, 2) : '')

/** `stored` is what it replaces; without an id the inbound is new. */
export function saveInbound(inbound: Inbound, stored: Inbound, state?: string) {
  const { settings, streamSettings, sniffing } = inbound
  const clients = hasClients(inbound.protocol) ? { clients: [] } : {}
  const record = {
    ...inbound,
    id: stored.id,
    settings: text({ ...clients, ...settings }),
    streamSettings: text(streamSettings && settled(streamSettings, stored.id && stored.streamSettings)),
    sniffing: text(sniffing),
  }
  return stored.id
    ? api.post(`inbounds/update/${stored.id}`, record, { bare: 1, state })
    : api.post('inbounds/add', record)
}
