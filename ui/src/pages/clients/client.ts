// A client on its way from the panel into the form, and back.
import { api, withQuery, type Stored } from '../../lib/api'
import { untilKept } from '../../lib/kept'
import { live } from '../../lib/live.svelte'
import { letters, uuid } from '../../lib/random'
import type { Client, ClientCounts, ClientPage, ClientRow, Hindrance } from '../../lib/types'
import type { TableQuery } from '../../parts/table'

export type ClientValues = Client & { inboundIds: number[] }
/** Without an id it is whoever has the name; with it, he is meant whatever he is called by now. */
export type Whom = Pick<Client, 'email'> & { id?: number }
export type Subscriber = Whom & Pick<Client, 'subId'>

export const pathOf = encodeURIComponent

/** `aboutClient('clients/get/:email', row)`: each request about one client has its path from here. */
export const aboutClient = (route: string, { email, id }: Whom) =>
  route.replace(':email', pathOf(email)) + (id ? `?id=${id}` : '')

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
  served: boolean
  hindrances?: Hindrance[]
}

export async function storedClient(whom: Whom): Promise<Stored<ClientValues> & { id: number }> {
  const { record, state } = await api.getStored<Details>(aboutClient('clients/get/:email', whom))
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

async function readClient(whom: Whom): Promise<ClientRow> {
  const [{ client, inboundIds, served, hindrances }, traffic] = await Promise.all([
    api.get<Details>(aboutClient('clients/get/:email', whom)),
    api.get<ClientRow['traffic'] | null>(aboutClient('clients/traffic/:email', whom)),
  ])
  return { ...client, inboundIds, served, hindrances, traffic: traffic ?? undefined }
}
/** One client as the list would show it now. */
export const currentClient = (whom: Whom) => live.countFrom(readClient(whom), (client) => statsOf([client]))

export async function linksOf(whom: Whom) {
  return ((await api.get<string[] | null>(aboutClient('clients/links/:email', whom))) ?? []).filter(Boolean)
}

/** Blanks at the ends of its names are left over from pasting. */
const trimmed = <Values extends Client>(client: Values) => ({
  ...client,
  email: client.email.trim(),
  subId: client.subId?.trim(), // who edits it as JSON may leave it out
})

/** Returns the new subscription id. */
export const renewAccess = async (whom: Whom) =>
  (await api.post<{ subId: string }>(aboutClient('clients/:email/renewAccess', whom))).subId

/**
 * The path of a request that puts clients into a group. A new name makes a new group, but one of those that the operator
 * has `seen` may have been renamed since: then the panel refuses.
 */
export const intoGroup = (path: string, group = '', seen: string[]) =>
  withQuery(path, { knownGroup: seen.find((name) => name === group.trim()) })

export const createClient = ({ inboundIds, ...client }: ClientValues, groups: string[]) =>
  api.post(intoGroup('clients/add', client.group, groups), { client: trimmed(client), inboundIds })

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
  id: number,
  { inboundIds, ...client }: ClientValues,
  stored: ClientValues,
  state: string | undefined,
  { tunnelIds, groups }: { tunnelIds: number[]; groups: string[] },
  renamed: (email: string) => void,
) {
  const added = inboundIds.filter((id) => !stored.inboundIds.includes(id))
  const gone = stored.inboundIds.filter((id) => !inboundIds.includes(id))

  // On several tunnels a client has keys of its own on each, of which the form knows one pair only.
  const onSeveral = [...stored.inboundIds, ...added].filter((id) => tunnelIds.includes(id)).length > 1
  const keys = onSeveral ? { privateKey: '', publicKey: '', preSharedKey: '' } : {}
  const values = { ...trimmed(client), ...keys }
  const path = aboutClient('clients/update/:email', { email: stored.email, id })
  await api.post(values.group === stored.group ? path : intoGroup(path, values.group, groups), values, { state })
  renamed(values.email)
  const whom = { email: values.email, id }
  if (added.length) {
    await api.post(aboutClient('clients/:email/attach', whom), { inboundIds: added })
    // Joining doesn't bring a flow or tunnel addresses that only these inbounds take.
    await untilKept(async () => {
      const { record, state } = await storedClient(whom)
      const { inboundIds, ...now } = record
      const own = Object.fromEntries(ownKeys.map((key) => [key, values[key]]))
      const query = { inboundIds: String(added), state }
      await api.post(aboutClient('clients/update/:email', whom), { ...now, ...own }, query)
    })
  }
  if (gone.length) await api.post(aboutClient('clients/:email/detach', whom), { inboundIds: gone })
}
