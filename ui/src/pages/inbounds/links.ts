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
  const { privateKey: tunnelKey, s1, s2, s3, s4, h1, h2, h3, h4, headerProtectionKey } = server ?? {}
  const disguise = [s1, s2, s3, s4, h1, h2, h3, h4, headerProtectionKey]
  const own = [method, password, secretKey, decryption, fakeTlsDomain, tunnelKey, ...disguise]
  const checked = [settings?.mldsa65Verify, settings?.echConfigList].filter(Boolean)
  return [[...own, privateKey, settings?.pinnedPeerCertSha256].join(), ...checked]
}

/** Where a part is a list, a link holds one entry of it: removing an entry voids links, adding one doesn't. */
const parts: [TextKey, (inbound: Inbound) => unknown][] = [
  ['inbound.protocol', ({ protocol }) => protocol],
  ['inbound.port', ({ port }) => port],
  ['inbound.transport', transportOf],
  ['inbound.security', securityOf],
  ['inbound.keys', keysOf],
  ['reality.names', (inbound) => secured(inbound).serverNames ?? []],
  ['reality.shortIds', (inbound) => secured(inbound).shortIds ?? []],
]

/** The labels of the changed parts that void the links. */
export const voidedBy = (edited: Inbound, stored: Inbound) =>
  parts
    .filter(([, valuesOf]) => [valuesOf(stored)].flat().some((value) => ![valuesOf(edited)].flat().includes(value)))
    .map(([name]) => name)

/** "http" and "mixed" have accounts in place of clients. */
export const countAccounts = ({ settings }: Inbound): number =>
  settings?.auth === 'noauth' ? 0 : (settings?.accounts?.length ?? 0)
