// What apps built on sing-box can't do. Most phone apps are; those with an Xray core know it all.
import { servedBy } from '../../lib/certificates.svelte'
import type { TextKey } from '../../lib/i18n.svelte'
import type { Inbound } from '../../lib/types'

const spoken = ['tcp', 'raw', 'ws', 'httpupgrade', 'grpc', 'hysteria']

/** Warns of transports that such apps lack. They speak Shadowsocks only over bare TCP. */
export const warnOfTransport = (protocol: string, network: string): TextKey | undefined =>
  !spoken.includes(network) || (protocol === 'shadowsocks' && network !== 'tcp') ? 'inbound.notSingBox' : undefined

/** Such apps can't pin a certificate, so their links have them accept any where no authority vouches for it. */
export function warnOfSecurity(protocol: string, { security, tlsSettings }: any): TextKey | undefined {
  if (security !== 'tls') return undefined
  if (protocol === 'shadowsocks') return 'inbound.notSingBox'
  return servedBy(tlsSettings?.certificates?.[0] ?? {})?.trusted === false ? 'tls.notSingBox' : undefined
}

/** For protocols that leave no choice of transport and security. */
export const warnOfProtocol = ({ protocol, streamSettings }: Inbound) =>
  streamSettings && ['hysteria', 'masque'].includes(protocol)
    ? (warnOfTransport(protocol, streamSettings.network) ?? warnOfSecurity(protocol, streamSettings))
    : undefined

export const warnOfEncryption = ({ encryption }: any): TextKey | undefined =>
  encryption && encryption !== 'none' ? 'inbound.notSingBox' : undefined
