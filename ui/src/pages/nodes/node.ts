// A node on its way from the panel into the form, and back.
import { siteOf } from '../../lib/addresses'
import { api, ApiError, type Fault, type Stored } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { loadNodes, ownNodes } from '../../lib/nodes'
import { confirmedFor, eachOf, tell, type Deed } from '../../lib/outcome'
import type { Node } from '../../lib/types'
import { confirmed } from '../../parts/confirm.svelte'
import type { Option } from '../../parts/form'

type Settings =
  | 'id'
  | 'name'
  | 'remark'
  | 'hasApiToken'
  | 'enable'
  | 'allowPrivateAddress'
  | 'tlsVerifyMode'
  | 'pinnedCertSha256'
  | 'inboundSyncMode'
  | 'outboundTag'

export interface NodeValues extends Pick<Node, Settings> {
  /** The panel's address as a browser shows it. */
  url: string
  /** Empty keeps the one that is stored, null clears it. */
  apiToken: string | null
  inboundTags: string[]
}

interface Place {
  scheme: string
  address: string
  port: number
  basePath: string
}

/** A path with a stray percent sign stays as it is. */
function decoded(path: string) {
  try {
    return decodeURI(path)
  } catch {
    return path
  }
}

/**
 * Reads what was copied from the browser while it showed any page of that panel. An address that ends in "panel" has two
 * readings: it is that of the first page, or, less likely, the path of the panel itself.
 */
function placesOf(text: string): Place[] {
  const site = siteOf(text)
  if (!site) return []
  const { path: pathname, ...server } = site
  const folders = decoded(pathname).replace(/\/+$/, '').split('/')
  const pages = folders.lastIndexOf('panel')
  const paths = pages < 0 ? [folders] : [folders.slice(0, pages)]
  if (pages === folders.length - 1) paths.push(folders)
  return paths.map((path) => ({ ...server, basePath: path.join('/').replace(/\/*$/, '/') }))
}
export const placeOf = (text: string): Place | undefined => placesOf(text)[0]

export function addressOf({ address, port }: Pick<Place, 'address' | 'port'>) {
  return `${address.includes(':') ? `[${address}]` : address}:${port}`
}

/** As `placeOf` reads it: the address of the first page where that of the panel would look like one. */
export function urlOf(place: Place) {
  const page = place.basePath.endsWith('/panel/') ? 'panel/' : ''
  return `${place.scheme}://${addressOf(place)}${place.basePath}${page}`
}

export const newNode: NodeValues = {
  id: 0,
  url: '',
  name: '',
  remark: '',
  apiToken: '',
  hasApiToken: false,
  enable: true,
  allowPrivateAddress: false,
  tlsVerifyMode: 'verify',
  pinnedCertSha256: '',
  inboundSyncMode: 'all',
  inboundTags: [],
  outboundTag: '',
}

export function valuesOf(node: Node): NodeValues {
  const keys = Object.keys(newNode) as (keyof Node & keyof NodeValues)[]
  const known = Object.fromEntries(keys.filter((key) => key in node).map((key) => [key, node[key]]))
  return { ...newNode, ...known, url: urlOf(node), inboundTags: node.inboundTags ?? [] }
}

export async function storedNode(id: number): Promise<Stored<NodeValues>> {
  const { record, state } = await api.getStored<Node>(`nodes/get/${id}`)
  return { record: valuesOf(record), state }
}

/** While the form is not filled in yet, what is missing stands in for itself, as the panel insists on it. */
export function requestOf({ url, apiToken, hasApiToken, ...rest }: NodeValues, place = placeOf(url)) {
  return {
    ...rest,
    ...place,
    name: rest.name || place?.address || '-',
    apiToken: apiToken || undefined,
    clearApiToken: apiToken === null,
  }
}
type Request = ReturnType<typeof requestOf>

/** Asks at the likelier of the places that the address may mean, and at the other if no panel answers there. */
export async function askNode<Answer>(values: NodeValues, ask: (request: Request) => Promise<Answer>) {
  const [place, other] = placesOf(values.url)
  try {
    return await ask(requestOf(values, place))
  } catch (error) {
    const isElsewhere = error instanceof ApiError && error.fault?.field === 'address' && error.fault.rule === 'invalid'
    if (!other || !isElsewhere) throw error
    return ask(requestOf(values, other))
  }
}

interface Probe {
  status: 'online' | 'offline'
  error: string
  fault?: Fault
}

export const readPin = (request: Request) =>
  api.post<string>('nodes/certFingerprint', { ...request, tlsVerifyMode: 'skip' })

export async function readInbounds(request: Request): Promise<Option[]> {
  const inbounds = await api.post<{ tag: string; remark: string; protocol: string; port: number }[] | null>(
    'nodes/inbounds',
    request,
  )
  return (inbounds ?? []).map(({ tag, remark, protocol, port }) => ({
    value: tag,
    label: `${remark || tag} · ${protocol} ${port}`,
  }))
}

/** What keeps a node from being reached that only the operator can vouch for, and what the request gets if he does. */
interface Doubt {
  about: keyof Request
  holds: (request: Request) => boolean
  question: TextKey
  action: TextKey
  settle: (request: Request) => Promise<object>
}
const doubts: Doubt[] = [
  {
    about: 'allowPrivateAddress',
    holds: ({ allowPrivateAddress }) => !allowPrivateAddress,
    question: 'node.privateAsk',
    action: 'node.connect',
    settle: async () => ({ allowPrivateAddress: true }),
  },
  {
    about: 'tlsVerifyMode',
    holds: ({ tlsVerifyMode }) => tlsVerifyMode === 'verify',
    question: 'node.trustAsk',
    action: 'node.trust',
    settle: async (request) => ({ tlsVerifyMode: 'pin', pinnedCertSha256: await readPin(request) }),
  },
]

/** What became of the form so far: after a refusal the next try begins where this one stopped. */
export interface Progress {
  /** Of the stored node; 0 while there is none. */
  id: number
  /** The questions that the operator has agreed to. */
  agreed: Set<string>
}

/** Gives the request with which the node answers. */
async function tried(request: Request, { agreed }: Pick<Progress, 'agreed'>): Promise<Request> {
  const { status, error, fault } = await api.post<Probe>('nodes/test', request)
  if (status === 'online') return request
  const doubt = doubts.find(({ about, holds }) => about === fault?.field && holds(request))
  if (doubt) {
    const settled = { ...request, ...(await doubt.settle(request)) }
    const text = t(doubt.question, {
      address: request.address,
      pin: settled.pinnedCertSha256,
      share: t('inbound.share'),
    })
    const question = { title: request.name, text, action: t(doubt.action), harmless: true }
    if (agreed.has(text) || (await confirmed(question))) return tried(settled, { agreed: agreed.add(text) })
  }
  throw new ApiError(`(${error})`, undefined, fault)
}

/** Answers with the id of a new node. */
export async function saveNode(values: NodeValues, progress: Progress, state?: string) {
  const { id } = progress
  const isRetired = values.apiToken === null && !values.enable
  const request = isRetired
    ? { ...requestOf(values), id }
    : await askNode(values, (request) => tried({ ...request, id }, progress))
  if (request.apiToken) await readInbounds(request) // a token that may only watch passes the test
  if (progress.id) return void (await api.post(`nodes/update/${progress.id}`, request, { state }))
  const known = ownNodes().map(({ id }) => id)
  try {
    return (await api.post<{ id: number }>('nodes/add', request)).id
  } catch (error) {
    const nodes = await loadNodes().catch(ownNodes) // the refusal is told, whatever becomes of this look
    const added = nodes.find(({ id, name }) => name === request.name && id && !known.includes(id))
    progress.id = added?.id ?? 0 // one with an outbound is stored before it is tried
    throw error
  }
}

export const check = ({ id }: Node) => change(api.post(`nodes/probe/${id}`))

const disabling: Deed = { title: 'disable', question: 'node.disableAsk', button: 'node.disableCount' }
const deletion: Deed = { title: 'delete', question: 'node.deleteAsk', button: 'node.deleteCount' }
const updating: Deed = { title: 'panelUpdate', question: 'node.updateAsk', button: 'node.updateCount' }
const nameOf = ({ name }: Node) => name

const setEnable = (title: TextKey, nodes: Node[], enable: boolean) =>
  eachOf(title, nodes, nameOf, ({ id }) => api.post(`nodes/setEnable/${id}`, { enable }))
export const enable = (nodes: Node[]) => setEnable('enable', nodes, true)
export async function disable(nodes: Node[]) {
  if (await confirmedFor(disabling, nodes.map(nameOf))) await setEnable('disable', nodes, false)
}
/** Answers whether it was done. */
export async function remove(nodes: Node[]) {
  const agreed = await confirmedFor(deletion, nodes.map(nameOf))
  if (agreed) await eachOf('delete', nodes, nameOf, ({ id }) => api.post(`nodes/del/${id}`, {}))
  return agreed
}

export async function updatePanels(nodes: Node[]) {
  if (!(await confirmedFor(updating, nodes.map(nameOf)))) return
  const ids = nodes.map(({ id }) => id)
  const results = await change(
    api.post<{ name: string; ok: boolean; error?: string }[]>('nodes/updatePanel', { ids, dev: false }),
  )
  const refused = results.filter(({ ok }) => !ok)
  const skipped = refused.map(({ name, error = '' }) => ({ name, reason: new ApiError(error).reason }))
  const updated = results.filter(({ ok }) => ok).map(({ name }) => name)
  tell('panelUpdate', updated, skipped)
}
