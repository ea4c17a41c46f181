// What several pages know of inbounds.
import { api } from './api'
import fingerprintTable from './fingerprints.json'
import { knowNodes, nodeOf } from './nodes'
import table from './protocols.json'
import transportTable from './transports.json'
import type { InboundOption } from './types'

type Named = Pick<InboundOption, 'remark' | 'tag' | 'nodeId'>

/** Where its node is told beside it. */
export const shortNameOf = ({ remark, tag }: Named) => remark || tag
export function nameOf(inbound: Named) {
  const node = nodeOf(inbound)
  return shortNameOf(inbound) + (node ? ` (${node.name})` : '')
}
export const namesAmong = (inbounds: InboundOption[], ids: number[] | null) =>
  inbounds.filter(({ id }) => ids?.includes(id)).map(nameOf)

/** Whether these are inbounds that are all switched off, so that their clients can't connect. */
export function areOff(inbounds: InboundOption[], ids: number[] | null) {
  const chosen = inbounds.filter(({ id }) => ids?.includes(id))
  return chosen.length > 0 && !chosen.some(({ enable }) => enable)
}

/** The options where inbounds are named by their tag. */
export const inboundsByTag = async () =>
  ((await api.get<InboundOption[] | null>('inbounds/options').catch(() => null)) ?? []).map(({ tag, remark }) => ({
    value: tag,
    label: remark ? `${remark} (${tag})` : tag,
  }))

/** The fields of a client with which it logs in. */
type Credential = 'id' | 'password' | 'auth' | 'secret' | 'publicKey'
interface Protocol {
  credentials: string[]
  ownServer?: boolean
  hasFallbacks?: boolean
}
/** What the pages need of the server's table of protocols; tests of the server compare them. */
const protocols: Record<string, Protocol | undefined> = table

export const logsInWith = (protocol: string, credential: Credential) =>
  !!protocols[protocol]?.credentials.includes(credential)
export const hasClients = (protocol: string) => !!protocols[protocol]?.credentials.length
/** Served by the panel, not by the core. */
export const isOwnServer = (protocol: string) => !!protocols[protocol]?.ownServer
export const isTunnel = (protocol: string) => logsInWith(protocol, 'publicKey')
/** Behind TLS, it can hand strangers on to other inbounds. */
export const hasFallbacks = (protocol: string) => !!protocols[protocol]?.hasFallbacks

/** What a stream's "network" may be. */
export type Transport = keyof typeof transportTable
/** What the pages need of the server's table of transports; a test of the server compares them. */
const transports: Record<string, (typeof transportTable)[Transport] | undefined> = transportTable

/** It can run through a CDN or a web server. */
export const isHttp = (transport: string) => !!transports[transport]?.isHttp
/** It begins as a request of HTTP/1.1, and the panel has the core and the apps agree on that whatever is chosen. */
export const isUpgrade = (transport: string) => !!transports[transport]?.isUpgrade
/** Its settings hold a path and a host. */
export const hasPath = (transport: string) => !!transports[transport]?.hasPath
export const fitsReality = (transport: string) => transport === 'raw' || !!transports[transport]?.fitsReality

export async function inboundsWithClients() {
  const all = (await api.get<InboundOption[] | null>('inbounds/options')) ?? []
  if (all.some(({ nodeId }) => nodeId)) await knowNodes()
  return all.filter(({ protocol }) => hasClients(protocol))
}

/** The browsers whose TLS handshake an app can imitate; a test of the server compares them with its table. */
export const fingerprints = Object.keys(fingerprintTable)
export const tls13Fingerprints = Object.entries(fingerprintTable).flatMap(([name, { hasTls13 }]) =>
  hasTls13 ? [name] : [],
)

/** How often traffic figures may go back to zero by themselves, and whether on a day of the month that can be chosen. */
const resets: Record<string, boolean> = { never: false, hourly: false, daily: false, weekly: false, monthly: true }
export const trafficResets = Object.keys(resets)
export const resetsOnDay = ({ trafficReset }: { trafficReset: string }) => resets[trafficReset] === true
