import { api } from '../../lib/api'
import { count } from '../../lib/format.svelte'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { tell } from '../../lib/outcome'
import type { InboundOption } from '../../lib/types'
import { confirmed } from '../../parts/confirm.svelte'
import type { Field } from '../../parts/form'
import { groupOptions, inboundOptions, newClient, recordOf, type ClientValues } from './form'

type Skipped = { email: string; reason: string }[]
interface Outcome {
  changed?: number
  deleted?: number
  affected?: number
  adjusted?: number
  attached?: string[] | null
  detached?: string[] | null
  skipped?: Skipped | string[] | null
  errors?: string[] | null
}

/** Does one thing to many clients and tells what became of it. */
async function run(path: string, body: object) {
  const outcome = await api.post<Outcome>(`clients/${path}`, body)
  const { changed, deleted, affected, adjusted, attached, detached } = outcome
  const done = changed ?? deleted ?? affected ?? adjusted ?? (attached ?? detached)?.length ?? 0
  const skipped = (outcome.skipped ?? []).map((one) =>
    typeof one === 'string' ? { email: one, reason: t('bulk.unchanged') } : one,
  )
  tell(done, [...skipped, ...(outcome.errors ?? []).map((reason) => ({ email: t('bulk.fault'), reason }))])
}

export const enable = (emails: string[], on: boolean) => run(on ? 'bulkEnable' : 'bulkDisable', { emails })

async function ask(question: TextKey, emails: string[], path: string) {
  const what = emails.length === 1 ? emails[0]! : count(emails.length)
  if (await confirmed(t(question, { count: what }))) await run(path, { emails })
}
export const remove = (emails: string[]) => ask('client.deleteAsk', emails, 'bulkDel')
export const resetTraffic = (emails: string[]) => ask('client.resetAsk', emails, 'bulkResetTraffic')

/** Many new clients that differ only in their numbers. */
export const several = (inbounds: InboundOption[], groups: string[], chosen: number[]) => ({
  start: { ...newClient(chosen), email: 'client-', count: 10 },
  fields: [
    { key: 'email', label: 'bulk.prefix', type: 'text', half: true, required: true },
    { key: 'count', label: 'bulk.count', type: 'number', min: 1, max: 1000, half: true },
    ...inboundForm('bulk.attach', '', inbounds).fields,
    { key: 'totalGB', label: 'client.quota', type: 'bytes', half: true },
    { key: 'group', label: 'client.group', type: 'choice', options: groupOptions(groups), half: true },
    { key: 'expiryTime', label: 'client.expiry', type: 'moment' },
  ] as Field<ClientValues & { count: number }>[],
  async save({ count: wanted, ...values }: ClientValues & { count: number }) {
    const { inboundIds } = values
    const one = (_: unknown, index: number) => {
      const { id, subId } = newClient()
      return { client: recordOf({ ...values, id, subId, email: `${values.email}${index + 1}` }), inboundIds }
    }
    const { created, skipped } = await api.post<{ created: number; skipped?: Skipped }>(
      'clients/bulkCreate',
      Array.from({ length: wanted }, one),
    )
    tell(created, skipped)
  },
})

/** Asked for in a form before it is done. */
export interface BulkForm {
  title: TextKey
  start: any
  fields: Field<any>[]
  save: (emails: string[], values: any) => Promise<void>
}

const inboundForm = (title: TextKey, path: string, inbounds: InboundOption[]): BulkForm => ({
  title,
  start: { inboundIds: [] },
  fields: [
    {
      key: 'inboundIds',
      label: 'menu.inbounds',
      type: 'choices',
      options: inboundOptions(inbounds),
      check: ({ inboundIds }) => (inboundIds.length ? undefined : 'client.inboundFault'),
    },
  ],
  save: (emails, { inboundIds }) => run(path, { emails, inboundIds }),
})

export const bulkForms = (inbounds: InboundOption[], groups: string[]): BulkForm[] => [
  {
    title: 'bulk.adjust',
    start: { addDays: 0, addBytes: 0 },
    fields: [
      { key: 'addDays', label: 'bulk.addDays', type: 'number', min: -3650, max: 3650, half: true },
      { key: 'addBytes', label: 'bulk.addTraffic', type: 'bytes', half: true },
    ],
    save: (emails, values) => run('bulkAdjust', { emails, flow: '', adTag: '', ...values }),
  },
  inboundForm('bulk.attach', 'bulkAttach', inbounds),
  inboundForm('bulk.detach', 'bulkDetach', inbounds),
  {
    title: 'bulk.group',
    start: { group: '' },
    fields: [{ key: 'group', label: 'client.group', type: 'choice', options: groupOptions(groups) }],
    save: (emails, { group }) =>
      group ? run('groups/bulkAdd', { emails, group }) : run('groups/bulkRemove', { emails }),
  },
]
