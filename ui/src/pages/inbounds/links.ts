// What clients hold of an inbound: when one of these changes, the links that were handed out are void.
import type { TextKey } from '../../lib/i18n.svelte'
import type { Inbound } from '../../lib/types'

const networkOf = ({ streamSettings }: Inbound) => (streamSettings?.network ?? 'tcp').replace(/^raw$/, 'tcp')
const securityOf = ({ streamSettings }: Inbound) => streamSettings?.security || 'none'
const secured = (inbound: Inbound) => inbound.streamSettings?.[`${securityOf(inbound)}Settings`] ?? {}

function transportOf(inbound: Inbound) {
  const { path, host, serviceName } = inbound.streamSettings?.[`${networkOf(inbound)}Settings`] ?? {}
  return [networkOf(inbound), path, host, serviceName].join()
}
function keysOf(inbound: Inbound) {
  const { method, password, secretKey, decryption, fakeTlsDomain, server } = inbound.settings ?? {}
  const { privateKey, settings } = secured(inbound)
  const own = [method, password, secretKey, decryption, fakeTlsDomain, server?.privateKey]
  return [...own, privateKey, settings?.pinnedPeerCertSha256].join()
}

/** A link holds one value of each; more of them hurt nobody. */
const parts: [TextKey, (inbound: Inbound) => unknown][] = [
  ['inbound.protocol', ({ protocol }) => protocol],
  ['inbound.port', ({ port }) => port],
  ['inbound.transport', transportOf],
  ['inbound.security', securityOf],
  ['inbound.keys', keysOf],
  ['reality.names', (inbound) => secured(inbound).serverNames ?? []],
  ['reality.shortIds', (inbound) => secured(inbound).shortIds ?? []],
]

/** The names of what the old links have, and the edited inbound hasn't. */
export const voidedBy = (edited: Inbound, stored: Inbound) =>
  parts
    .filter(([, valuesOf]) => [valuesOf(stored)].flat().some((value) => ![valuesOf(edited)].flat().includes(value)))
    .map(([name]) => name)
