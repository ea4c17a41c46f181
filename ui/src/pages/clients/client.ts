// A client on its way from the panel into the form, and back.
import { api, type Stored } from '../../lib/api'
import { untilKept } from '../../lib/kept'
import { live } from '../../lib/live.svelte'
import { letters, uuid } from '../../lib/random'
import type { Client, ClientCounts, ClientPage, ClientRow } from '../../lib/types'
import type { TableQuery } from '../../parts/table'

export type ClientValues = Client & { inboundIds: number[] }
export type Subscriber = Pick<Client, 'email' | 'subId'>

export const pathOf = encodeURIComponent

const statsOf = (clients: ClientRow[]) => ({
  clients: clients.map(({ email, traffic }) => ({ up: 0, down: 0, lastOnline: 0, ...traffic, email })),
})

/** What is searched for is looked for only where the list shows it: an id that happens to have it is no hit. */
export const loadClients = ({ search, ...query }: Partial<TableQuery>) =>
  live.countFrom(api.get<ClientPage>('clients/list/paged', { words: search, bare: 1, ...query }), ({ items }) =>
    statsOf(items),
  )

/** Of all clients. They only change with the clients, while a page is loaded at each step through the list. */
export const countClients = async () =>
  (await api.get<{ summary: ClientCounts }>('clients/list/paged', { pageSize: 1 })).summary

export const newClient = (inboundIds: number[] = []): ClientValues => ({
  email: letters(8),
  id: uuid(),
  subId: letters(16),
  enable: true,
  totalGB: 0,
  expiryTime: 0,
  limitIp: 0,
  limitHwid: 0,
  tgId: 0,
  group: '',
  comment: '',
  flow: 'xtls-rprx-vision', // the panel leaves it out where it doesn't fit
  security: 'auto',
  reset: 0,
  resetDay: 0,
  resetWeekday: 0,
  resetMax: 0,
  trafficReset: 'never',
  trafficResetDay: 1,
  inboundIds,
})

interface Details {
  client: Omit<Client, 'id'> & { id: number; uuid: string; allowedIPs: string; createdAt: number; updatedAt: number }
  inboundIds: number[] | null
  tunnelAllowedIPs: Record<string, string> | null
}

/** Without an id it is whoever has the name. */
export async function storedClient(email: string, id?: number): Promise<Stored<ClientValues> & { id: number }> {
  const { record, state } = await api.getStored<Details>(`clients/get/${pathOf(email)}`, { id })
  const { client, inboundIds, tunnelAllowedIPs } = record
  const { uuid, allowedIPs, createdAt, updatedAt, keepAlive, ...rest } = client
  const addresses = Object.entries(tunnelAllowedIPs ?? {}).map(([inbound, text]) => [inbound, text.split(',')])
  return {
    record: {
      ...rest,
      id: uuid,
      keepAlive: keepAlive || undefined,
      allowedIPsByInbound: Object.fromEntries(addresses),
      inboundIds: inboundIds ?? [],
    },
    state,
    id: client.id,
  }
}

async function readClient(email: string, id?: number): Promise<ClientRow> {
  const [{ client, inboundIds }, traffic] = await Promise.all([
    api.get<Details>(`clients/get/${pathOf(email)}`, { id }),
    api.get<ClientRow['traffic'] | null>(`clients/traffic/${pathOf(email)}`, { id }),
  ])
  return { ...client, inboundIds, traffic: traffic ?? undefined }
}
/** One client as the list would show it now. */
export const currentClient = (email: string, id?: number) =>
  live.countFrom(readClient(email, id), (client) => statsOf([client]))

export async function linksOf(email: string) {
  return ((await api.get<string[] | null>(`clients/links/${pathOf(email)}`)) ?? []).filter(Boolean)
}

/** Blanks at the ends of its names are left over from pasting. */
const trimmed = <Values extends Subscriber>(client: Values) => ({
  ...client,
  email: client.email.trim(),
  subId: client.subId?.trim(), // who edits it as JSON may leave it out
})

/** Returns the new subscription id. */
export const renewAccess = async (email: string) =>
  (await api.post<{ subId: string }>(`clients/${pathOf(email)}/renewAccess`)).subId

export const createClient = ({ inboundIds, ...client }: ClientValues) =>
  api.post('clients/add', { client: trimmed(client), inboundIds })

/** The values that may differ from inbound to inbound. */
const ownKeys = [
  'flow',
  'privateKey',
  'publicKey',
  'preSharedKey',
  'allowedIPsByInbound',
  'keepAlive',
  'forwardedPorts',
] as const

/**
 * Joins new inbounds only once the new values are accepted: leaving them again could cut all connections. `renamed` is
 * called as soon as the client has its new name.
 */
export async function updateClient(
  { inboundIds, ...client }: ClientValues,
  stored: ClientValues,
  state: string | undefined,
  tunnelIds: number[],
  renamed: (email: string) => void,
) {
  const move = async (way: 'attach' | 'detach', email: string, inboundIds: number[]) => {
    if (inboundIds.length) await api.postQuietly(`clients/${pathOf(email)}/${way}`, { inboundIds })
  }
  const added = inboundIds.filter((id) => !stored.inboundIds.includes(id))
  const gone = stored.inboundIds.filter((id) => !inboundIds.includes(id))

  // On several tunnels a client has keys of its own on each, of which the form knows one pair only.
  const onSeveral = [...stored.inboundIds, ...added].filter((id) => tunnelIds.includes(id)).length > 1
  const keys = onSeveral ? { privateKey: '', publicKey: '', preSharedKey: '' } : {}
  const values = { ...trimmed(client), ...keys }
  const { email } = values
  await api.post(`clients/update/${pathOf(stored.email)}`, values, { state })
  renamed(email)
  if (added.length) {
    await move('attach', email, added)
    // Joining doesn't bring a flow or tunnel addresses that only these inbounds take.
    await untilKept(async () => {
      const { record, state } = await storedClient(email)
      const { inboundIds, ...now } = record
      const own = Object.fromEntries(ownKeys.map((key) => [key, values[key]]))
      await api.postQuietly(`clients/update/${pathOf(email)}`, { ...now, ...own }, { inboundIds: String(added), state })
    })
  }
  await move('detach', email, gone)
}
