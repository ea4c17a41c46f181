// What the pages of inbounds and of clients both know of inbounds.
import type { InboundOption } from './types'

export const nameOf = ({ remark, tag }: Pick<InboundOption, 'remark' | 'tag'>) => remark || tag

export const hasClients = (protocol: string) => !['http', 'mixed', 'tunnel', 'tun'].includes(protocol)
export const isTunnel = (protocol: string) => ['wireguard', 'amneziawg'].includes(protocol)

/** How often traffic figures may go back to zero by themselves. */
export const trafficResets = ['never', 'hourly', 'daily', 'weekly', 'monthly']
