// What clients hold of an inbound: the panel, which writes their links, knows which changes make them void.
import { api } from '../../lib/api'
import type { TextKey } from '../../lib/i18n.svelte'
import type { Inbound } from '../../lib/types'

/** The labels of an inbound's parts, by what the panel calls them. */
const parts: Record<string, TextKey> = {
  protocol: 'inbound.protocol',
  port: 'inbound.port',
  transport: 'inbound.transport',
  security: 'inbound.security',
  keys: 'inbound.keys',
  disguise: 'awg.disguise',
  alpn: 'tls.alpn',
  serverNames: 'reality.names',
  shortIds: 'reality.shortIds',
}

/** The labels of the changed parts that void the links. */
export async function voidedBy(edited: Inbound): Promise<TextKey[]> {
  const found = await api.post<string[]>(`inbounds/${edited.id}/voided`, edited)
  return found.map((part) => parts[part]!)
}

/** "http" and "mixed" have accounts in place of clients. */
export const countAccounts = ({ settings }: Inbound): number =>
  settings?.auth === 'noauth' ? 0 : (settings?.accounts?.length ?? 0)

const hexText = (hex: string) =>
  new TextDecoder().decode(Uint8Array.from(hex.match(/../g) ?? [], (byte) => parseInt(byte, 16)))

/** What the links of an MTProto inbound's clients name in place of `domain`, once for each such client. */
export async function otherDomains(id: number, domain: string): Promise<string[]> {
  const { settings } = await api.get<Inbound>(`inbounds/get/${id}`)
  const named = (settings.clients as { secret: string }[]).map(({ secret }) => hexText(secret.slice(34))) // after "ee" and a key
  return named.filter((name) => name !== domain)
}
