// What is done to many clients at once: each action says first what it will do, and then what it did.
import { api } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { heading, tell } from '../../lib/outcome'
import { confirmed } from '../../parts/confirm.svelte'
import { optionsOf, type Field, type Section } from '../../parts/form'
import { newClient, type ClientValues } from './client'
import { allowance, flows, groupField, inboundsField, nameField, notes, type Known } from './form'
import { limitsAndRenewal } from './renewal'

/** Each route has a name of its own for what it did. */
export interface Outcome {
  created?: number
  changed?: number
  deleted?: number
  affected?: number
  adjusted?: number
  attached?: string[] | null
  detached?: string[] | null
  skipped?: ({ email: string; reason: string } | string)[] | null
  errors?: string[] | null
}

/** Posts to a route that changes many clients, and tells what became of it. */
export async function run(action: TextKey, path: string, body: object = {}) {
  const outcome = await change(api.post<Outcome>(path, body))
  const { created, changed, deleted, affected, adjusted, attached, detached, skipped, errors } = outcome
  const done = created ?? changed ?? deleted ?? affected ?? adjusted ?? new Set(attached ?? detached).size
  const left = [...new Set(skipped)].map((one) =>
    typeof one === 'string' ? { name: one, reason: t('bulk.unchanged') } : { name: one.email, reason: one.reason },
  )
  tell(action, done, [...left, ...(errors ?? []).map((reason) => ({ name: '', reason }))])
}

async function ask(action: TextKey, question: TextKey, path: string, emails: string[]) {
  if (await confirmed({ title: heading(action, emails), text: t(question), action: t(action) }))
    await run(action, path, { emails })
}
export const remove = (emails: string[]) => ask('delete', 'client.deleteAsk', 'clients/bulkDel', emails)
export const resetTraffic = (emails: string[]) =>
  ask('inbound.resetTraffic', 'client.resetAsk', 'clients/bulkResetTraffic', emails)

/** One client is switched back as easily, so nobody is asked. */
export function enable(emails: string[], on: boolean) {
  const [action, path] = on
    ? (['enable', 'clients/bulkEnable'] as const)
    : (['disable', 'clients/bulkDisable'] as const)
  return emails.length === 1 ? run(action, path, { emails }) : ask(action, `client.${action}Ask`, path, emails)
}

export async function runOnAll(action: TextKey, question: TextKey, path: string) {
  if (await confirmed({ text: t(question), action: t(action) })) await run(action, path)
}

type Several = ClientValues & { first: number; count: number }

/** Many new clients that differ only in their numbers. */
export const several = (known: Known, inboundIds: number[]) => ({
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
    limitsAndRenewal(values, 0),
    notes(values, known),
  ],
  save({ first, count, inboundIds, ...client }: Several) {
    const one = (_: unknown, index: number) => {
      const { id, subId } = newClient()
      return { client: { ...client, id, subId, email: `${client.email}${first + index}` }, inboundIds }
    }
    return run('bulk.several', 'clients/bulkCreate', Array.from({ length: count }, one))
  },
})

/** Asked for in a form before it is done; the values go to the route beside the emails. */
export interface BulkForm {
  title: TextKey
  note?: TextKey
  start: any
  fields: Field<any>[]
  path: (values: any) => string
}

/** What a `FormDialog` needs to ask for it. */
export const filledFor = ({ title, note, start, fields, path }: BulkForm, emails: string[]) => ({
  title: heading(title, emails),
  note: note && t(note),
  start,
  fields,
  save: (values: any) => run(title, path(values), { emails, ...values }),
})

export const extension: BulkForm = {
  title: 'bulk.adjust',
  note: 'bulk.adjustNote',
  start: { addDays: 0, addBytes: 0 },
  fields: [
    { key: 'addDays', label: 'bulk.addDays', type: 'number', min: -3650, max: 3650, half: true },
    { key: 'addBytes', label: 'bulk.addTraffic', type: 'bytes', signed: true, empty: '0', half: true },
  ],
  path: () => 'clients/bulkAdjust',
}

const access = (known: Known): BulkForm => ({
  title: 'bulk.access',
  note: 'bulk.accessNote',
  start: { flow: '', adTag: '' },
  fields: [
    { key: 'limitHwid', label: 'client.devicesLimit', hint: 'client.addressesHint', type: 'number', optional: true },
    {
      key: 'flow',
      label: 'client.flow',
      type: 'choice',
      options: [...optionsOf(['', ...flows]), { value: 'none', label: t('filter.without') }],
    },
    {
      key: 'adTag',
      label: 'client.adTag',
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
    { title: 'bulk.detach', ...inbounds, path: () => 'clients/bulkDetach' },
    {
      title: 'bulk.group',
      start: { group: '' },
      fields: [{ ...groupField(known), hint: 'bulk.groupHint' }],
      path: ({ group }) => (group.trim() ? 'clients/groups/bulkAdd' : 'clients/groups/bulkRemove'),
    },
    access(known),
  ]
}
