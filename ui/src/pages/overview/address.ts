// Whether clients reach this server by the address that their links have.
import { isIPv4 } from '../../lib/addresses'
import { api } from '../../lib/api'
import { hasClients, isHttp } from '../../lib/inbounds'
import type { InboundRow } from '../../lib/types'
import { listGroups } from '../hosts/host'

/** Names that mean something only on one machine or in its network, and addresses. */
const isNoPublicName = (host: string) =>
  isIPv4(host) || !host.includes('.') || /\.(internal|lan|local|localdomain|localhost|home\.arpa)$/.test(host)

/** Whether a CDN or a web server would carry its clients on. */
const passesProxies = ({ streamSettings }: InboundRow) =>
  isHttp(streamSettings?.network) && streamSettings.security !== 'reality'

/** Whether links have no address for it but that of this panel. */
const hasNoAddress = ({ nodeId, listen = '', shareAddr, shareAddrStrategy }: InboundRow) =>
  !nodeId && ['', '0.0.0.0', '::'].includes(listen) && !(shareAddrStrategy === 'custom' && shareAddr)

/**
 * Links name what stands in the address bar, unless subscriptions have a domain. If that is the name of a CDN, some
 * inbounds can't be reached by it.
 */
export async function linksLeadAway() {
  if (isNoPublicName(location.hostname)) return false
  const { subDomain } = await api.post<{ subDomain: string }>('setting/all')
  if (subDomain || (await api.get<boolean>(`setting/leadsHere/${location.hostname}`))) return false
  const inbounds = (await api.get<InboundRow[] | null>('inbounds/list/slim', { bare: 1 })) ?? []
  const hosts = (await listGroups()).filter((group) => !group.isDisabled && group.hosts?.some(Boolean))
  return inbounds.some(
    (one) =>
      one.enable &&
      hasClients(one.protocol) &&
      hasNoAddress(one) &&
      !passesProxies(one) &&
      !hosts.some((group) => group.inboundIds.includes(one.id)),
  )
}
