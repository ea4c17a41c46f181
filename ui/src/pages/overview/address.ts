// Whether clients reach this server by the address that their links have.
import { isIPv4 } from '../../lib/addresses'
import { api } from '../../lib/api'
import { hasClients, isHttp } from '../../lib/inbounds'
import { leadsHere } from '../../lib/restart.svelte'
import type { InboundRow } from '../../lib/types'

/** Names that mean something only on one machine or in its network, and addresses. */
const isNoPublicName = (host: string) =>
  isIPv4(host) || !host.includes('.') || /\.(internal|lan|local|localdomain|localhost|home\.arpa)$/.test(host)

/** Whether a CDN or a web server would carry its clients on. */
const passesProxies = ({ streamSettings }: InboundRow) =>
  isHttp(streamSettings?.network) && streamSettings.security !== 'reality'

/**
 * Links name what stands in the address bar, unless subscriptions have a domain. If that is the name of a CDN, some
 * inbounds can't be reached by it.
 */
export async function linksLeadAway() {
  if (isNoPublicName(location.hostname)) return false
  const { subDomain } = await api.post<{ subDomain: string }>('setting/all')
  if (subDomain || (await leadsHere(location.hostname))) return false
  const inbounds = (await api.get<InboundRow[] | null>('inbounds/list/slim', { bare: 1 })) ?? []
  return inbounds.some((one) => one.enable && !one.nodeId && hasClients(one.protocol) && !passesProxies(one))
}
