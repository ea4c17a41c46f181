// What is done to many clients at once: each action says first what it will do, and then what it did.
import { api, ApiError, type Refusal } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { count, date } from '../../lib/format.svelte'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { confirmedFor, heading, listOf, mayCutAll, reasonsOf, tell, type Deed } from '../../lib/outcome'
import { toast } from '../../lib/toast.svelte'
import type { ClientRow } from '../../lib/types'
import { confirmed } from '../../parts/confirm.svelte'
import { optionsOf, type Field, type Section } from '../../parts/form'
import { intoGroup, newClient, type ClientValues, type Subscriber } from './client'
import { daysField, noExtension, stillUsedUp, trafficField, type Extension } from './extension'
import { allowance, flows, groupField, inboundsField, nameField, notes, wordsFor, type Known } from './form'
import { hostRules } from './hosts'
import { limitsAndRenewal, renews } from './renewal'
import { isSwitchedOff, stateOf } from './state'
import { termsAfter } from './terms'

type Skipped = Refusal & { email: string }

/** Each route has a name of its own for what it did. */
export interface Outcome {
  created?: number
  changed?: number
  deleted?: number
  affected?: number
  adjusted?: number
  attached?: string[] | null
  detached?: string[] | null
  skipped?: (Skipped | string)[] | null
  errors?: string[] | null
}

function leftOut({ email, ...refusal }: Skipped) {
  const isThere = refusal.fault?.field === 'email' && refusal.fault.rule === 'taken'
  return { name: email, reason: isThere ? t('bulk.exists') : wordsFor({ ...newClient(), email }, refusal) }
}

/** Whom a request is about, and by how much it extends them, if it does. */
interface Wish extends Partial<Extension> {
  emails?: string[]
  ids?: number[]
}

/**
 * Tells what became of many clients, and returns those who were left out. `warning` is asked after the change; if that
 * fails, the change is made all the same, and nothing must invite a second one.
 */
async function report(action: TextKey, request: Promise<Outcome>, wish: Wish = {}, warning?: () => Promise<string>) {
  const outcome = await change(request)
  const { created, changed, deleted, affected, adjusted, attached, detached, skipped, errors } = outcome
  const done = created ?? changed ?? deleted ?? affected ?? adjusted ?? new Set(attached ?? detached).size
  const left = [...new Set(skipped)].map((one) =>
    typeof one === 'string' ? { name: one, reason: t('bulk.unchanged') } : leftOut(one),
  )
  const leftNames = left.map(({ name }) => name)
  const { emails = [], ids, addDays = 0, addBytes = 0 } = wish
  const others = emails.map((email, at) => ({ email, id: ids?.[at] })).filter(({ email }) => !leftNames.includes(email))
  const isExtension = others.length > 0 && (addDays !== 0 || addBytes !== 0)
  const [warned, result] = await Promise.all([
    warning?.().catch(() => ''),
    isExtension ? termsAfter(others, { addDays, addBytes }).catch(() => '') : '',
  ])
  const faults = (errors ?? []).map((reason) => ({ name: '', reason }))
  const named = others.map(({ email }) => email)
  tell(action, named.length === done ? named : { length: done }, [...left, ...faults], warned, result)
  return leftNames
}

/** Posts to a route that changes many clients. Tells and returns what `report` does. */
export const run = (action: TextKey, path: string, body: Wish | object[] = {}, warning?: () => Promise<string>) =>
  report(action, api.post<Outcome>(path, body), Array.isArray(body) ? {} : body, warning)

/** In characters. The panel takes 10 MiB at once, in which each may need three bytes. */
const longestPart = 2_000_000

function clientsIn(list: string): object[] {
  try {
    const clients = JSON.parse(list)
    if (Array.isArray(clients)) return clients
  } catch {} // told below
  throw new ApiError(t('fault.json'))
}

function partsOf(list: string) {
  if (list.length <= longestPart) return [list]
  const parts: string[][] = []
  let room = 0
  for (const client of clientsIn(list)) {
    const text = JSON.stringify(client)
    if (text.length > room) {
      parts.push([])
      room = longestPart
    }
    parts.at(-1)!.push(text)
    room -= text.length
  }
  return parts.map((part) => `[${part}]`)
}

interface Imported {
  created: number
  skipped: Skipped[]
  withoutInbound: string[]
}
/** `inboundIds` are for those whose own inbounds aren't here. */
interface Choices {
  inboundIds: number[]
}

/** Adds to `all` what became of each part, or would become of it. */
async function sendParts(list: string, { inboundIds }: Choices, all: Imported, preview: boolean) {
  for (const data of partsOf(list)) {
    const { created, skipped, withoutInbound } = await api.post<Partial<Imported>>('clients/import', {
      data,
      inboundIds,
      preview,
    })
    all.created += created ?? 0
    all.skipped.push(...(skipped ?? []))
    all.withoutInbound.push(...(withoutInbound ?? []))
  }
}
const nobody = (): Imported => ({ created: 0, skipped: [], withoutInbound: [] })

const looseOf = ({ withoutInbound: names }: Imported) =>
  names.length ? t('client.importLoose', { count: count(names.length), names: listOf(names) }) : ''

/** What was done before a failure is told, too. */
export async function importClients(list: string, choices: Choices) {
  const all = nobody()
  const tellAll = () => report('import', Promise.resolve(all), {}, async () => looseOf(all))
  try {
    await change(sendParts(list, choices, all, false))
  } catch (error) {
    if (all.created) await tellAll()
    throw error
  }
  await tellAll()
}

/** Says what will become of the clients. */
export async function agreedToImport(list: string, choices: Choices) {
  const all = nobody()
  await sendParts(list, choices, all, true)
  const left = all.skipped.length
    ? t('client.importLeft', { count: count(all.skipped.length), reasons: reasonsOf(all.skipped.map(leftOut)) })
    : ''
  if (!all.created) throw new ApiError(left || t('bulk.unchanged'))
  return confirmed({
    title: t('import'),
    text: [t('client.importNew', { count: count(all.created) }), looseOf(all), left].filter(Boolean).join(' '),
    action: t('client.importCount', { count: all.created }),
    harmless: true,
  })
}

export const deletion: Deed = {
  title: 'delete',
  question: 'client.deleteAsk',
  button: 'client.deleteCount',
  cutsOff: true,
}
const reset: Deed = { title: 'inbound.resetTraffic', question: 'client.resetAsk', button: 'client.resetCount' }
const disabling: Deed = {
  title: 'disable',
  question: 'client.disableAsk',
  button: 'client.disableCount',
  cutsOff: true,
}
const enabling: Deed = { title: 'enable', question: 'client.enableAsk', button: 'client.enableCount', harmless: true }

export type Chosen = Pick<ClientRow, 'email' | 'id'>
export const emailsOf = (clients: Chosen[]) => clients.map(({ email }) => email)
/** For the body of a request, which finds them by their ids if somebody has renamed one. */
export const whom = (clients: Chosen[]) => ({ emails: emailsOf(clients), ids: clients.map(({ id }) => id) })

/** The text with whom it is about, "Automatic renewal: anna, ben", or with the date where there is but one client. */
function withRenewing(text: TextKey, clients: ClientRow[], isMeant: (client: ClientRow) => unknown = renews) {
  const renewing = clients.filter(isMeant)
  const named = clients.length === 1 ? renewing.map(({ expiryTime }) => date(expiryTime)) : emailsOf(renewing)
  return named.length ? `${t(text)} ${heading('client.renewal', named)}` : ''
}

/** When they are enabled again though an operator has switched them off. */
export const returnOf = (clients: ClientRow[]) =>
  clients.length === 1 && renews(clients[0]!)
    ? t('client.comesBack', { date: date(clients[0]!.expiryTime) })
    : withRenewing('client.renewalEnables', clients)

/** Answers whether it was done. */
async function ask(deed: Deed, path: string, clients: Chosen[], remark = '', warning?: () => Promise<string>) {
  const agreed = await confirmedFor(deed, emailsOf(clients), remark)
  if (agreed) await run(deed.title, path, whom(clients), warning)
  return agreed
}
export const remove = (clients: Chosen[]) => ask(deletion, 'clients/bulkDel', clients)
export const resetTraffic = (clients: Chosen[]) => ask(reset, 'clients/bulkResetTraffic', clients)
export const disable = (clients: ClientRow[]) => ask(disabling, 'clients/bulkDisable', clients, returnOf(clients))
export const enable = (clients: Chosen[]) =>
  ask(enabling, 'clients/bulkEnable', clients, '', () => stillUsedUp(emailsOf(clients)))

/** Disables or enables one client; only the first needs a question. */
export async function flip(client: ClientRow) {
  if (!isSwitchedOff(client)) return disable([client])
  if (stateOf(client) === 'depleted') return toast(t('usedUp', { names: listOf([client.email]) }), 'error')
  await run('enable', 'clients/bulkEnable', whom([client]))
}

/** What new clients got in a try that no answer came to: the panel takes them for made if they come again with it. */
const unanswered = new Map<string, Pick<ClientValues, 'id' | 'subId'>>()

type Several = ClientValues & { first: number; count: number }

/** Many new clients that differ only in their numbers. */
export const several = (known: Known, inboundIds: number[], groups: string[]) => ({
  start: { ...newClient(inboundIds), email: 'client-', first: 1, count: 10 },
  sections: (values: Several): Section[] => [
    {
      values,
      fields: [
        { ...nameField, label: 'bulk.prefix' },
        { key: 'first', label: 'bulk.first', type: 'number', min: 0, half: true },
        { key: 'count', label: 'bulk.count', type: 'number', min: 1, max: 10_000, half: true },
        inboundsField(known),
        ...allowance,
      ],
    },
    limitsAndRenewal(values),
    notes(values, known),
    ...hostRules(values, known),
  ],
  /** Returns those who were made. */
  async save({ first, count, inboundIds, ...client }: Several): Promise<Subscriber[]> {
    const one = (_: unknown, index: number) => {
      const email = `${client.email.trim()}${first + index}`
      const { id, subId } = unanswered.get(email) ?? newClient()
      unanswered.set(email, { id, subId })
      return { client: { ...client, id, subId, email }, inboundIds }
    }
    const all = Array.from({ length: count }, one)
    const left = new Set(await run('bulk.several', intoGroup('clients/bulkCreate', client.group, groups), all))
    unanswered.clear()
    return all.map(({ client: { email, subId } }) => ({ email, subId })).filter(({ email }) => !left.has(email))
  },
})

/** Asked for in a form before it is done; the values go to the route beside the emails. */
export interface BulkForm {
  title: TextKey
  note?: TextKey
  /** What else the operator must know before it is done to these. */
  remark?: (clients: ClientRow[]) => string
  /** Takes the number of clients as the plural "count". */
  button?: TextKey
  start: any
  fields: Field<any>[]
  path: (values: any) => string
  /** What the operator must know afterwards, if anything. */
  warning?: (emails: string[]) => Promise<string>
}

/** What a `FormDialog` needs to ask for it. */
export const filledFor = (
  { title, note, remark, button = 'bulk.changeCount', start, fields, path, warning }: BulkForm,
  clients: ClientRow[],
) => ({
  title: heading(title, emailsOf(clients)),
  note: [note && t(note), remark?.(clients)].filter(Boolean).join(' '),
  action: button,
  count: clients.length,
  start,
  fields,
  save: (values: any) =>
    run(title, path(values), { ...whom(clients), ...values }, warning && (() => warning(emailsOf(clients)))),
})

/** Whoever gets more days has to wait longer for his next quota. */
export const putOff = (clients: ClientRow[]) =>
  withRenewing('client.renewalPutOff', clients, (client) => client.totalGB > 0 && renews(client))

export const extension: BulkForm = {
  title: 'bulk.adjust',
  note: 'bulk.adjustNote',
  remark: putOff,
  button: 'bulk.adjustCount',
  start: noExtension,
  fields: [daysField, trafficField],
  warning: stillUsedUp,
  path: () => 'clients/bulkAdjust',
}

/** Left as it is, none of the fields changes anything. */
const nothing = ({ limitHwid, flow, adTag }: Partial<ClientValues>) =>
  limitHwid === undefined && !flow && !adTag ? 'form.required' : undefined

const access = (known: Known): BulkForm => ({
  title: 'bulk.access',
  note: 'bulk.accessNote',
  start: { flow: '', adTag: '' },
  fields: [
    {
      key: 'limitHwid',
      label: 'client.devicesLimit',
      hint: 'client.devicesLimitHint',
      type: 'number',
      optional: true,
      check: nothing,
    },
    {
      key: 'flow',
      label: 'client.flow',
      type: 'choice',
      options: [...optionsOf(['', ...flows]), { value: 'none', label: t('filter.without') }],
    },
    {
      key: 'adTag',
      label: 'client.adTag',
      hint: 'mtproto.noEffect',
      type: 'code',
      when: () => known.inbounds.some(({ protocol }) => protocol === 'mtproto'),
    },
  ],
  path: () => 'clients/bulkAdjust',
})

export function bulkForms(known: Known): BulkForm[] {
  const inbounds = { start: { inboundIds: [] }, fields: [inboundsField(known)] }
  return [
    extension,
    { title: 'bulk.attach', ...inbounds, path: () => 'clients/bulkAttach' },
    {
      title: 'bulk.detach',
      button: 'bulk.detachCount',
      note: mayCutAll() ? 'core.mayCut' : undefined,
      ...inbounds,
      path: () => 'clients/bulkDetach',
    },
    {
      title: 'bulk.group',
      start: { group: '' },
      fields: [{ ...groupField(known), hint: 'bulk.groupHint' }],
      path: ({ group }) =>
        group.trim() ? intoGroup('clients/groups/bulkAdd', group, known.groups) : 'clients/groups/bulkRemove',
    },
    access(known),
  ]
}
