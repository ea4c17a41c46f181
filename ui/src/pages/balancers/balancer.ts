// A balancer of JSON subscriptions on its way into the form, and back.
import { api, type Stored } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { nameOf } from '../../lib/inbounds'
import { untilKept } from '../../lib/kept'
import { confirmedFor, type Deed } from '../../lib/outcome'
import { strategies } from '../../lib/outbounds'
import { decimalOf } from '../../lib/parse'
import type { InboundOption } from '../../lib/types'
import { optionsOf, type Field } from '../../parts/form'
import { inboundsField } from '../clients/form'

export interface Balancer {
  id?: number
  remark: string
  strategy: string
  /** Null once all its inbounds are deleted. */
  inboundIds: number[] | null
  memberWeights?: Record<string, number>
  sortOrder: number
  enabled: boolean
}

/** The weights are kept as they were typed, also those that the strategy or the choice of inbounds hides. */
export type BalancerValues = Balancer & { typedWeights: Record<string, string> }

export const newBalancer: Balancer = { remark: '', strategy: 'leastPing', inboundIds: [], sortOrder: 1, enabled: true }

export const valuesOf = (balancer: Balancer): BalancerValues => ({
  ...balancer,
  typedWeights: Object.fromEntries(Object.entries(balancer.memberWeights ?? {}).map(([id, one]) => [id, String(one)])),
})

export const listBalancers = () => api.get<Balancer[]>('sub-balancers')

const pathOf = ({ id }: Pick<Balancer, 'id'>) => (id ? `sub-balancers/${id}` : 'sub-balancers')

export async function storedBalancer(balancer: Pick<Balancer, 'id'>): Promise<Stored<BalancerValues>> {
  const { record, state } = await api.getStored<Balancer>(pathOf(balancer))
  return { record: valuesOf(record), state }
}

const isWeighted = ({ strategy }: Balancer) => strategy === 'leastLoad'

/** What wasn't edited is sent as it is stored: the form would refuse "1.125" as ambiguous. */
function weightOf({ typedWeights, memberWeights }: BalancerValues, id: number) {
  const text = typedWeights[id]?.trim()
  if (!text) return undefined
  return text === String(memberWeights?.[id]) ? memberWeights![id] : decimalOf(text)
}

export function saveBalancer(values: BalancerValues, _?: BalancerValues, state?: string) {
  const { typedWeights, ...balancer } = values
  const weights = isWeighted(values) ? values.inboundIds!.map((id) => [id, weightOf(values, id)]) : []
  return change(api.post(pathOf(balancer), { ...balancer, memberWeights: Object.fromEntries(weights) }, { state }))
}

const weightField = (inbound: InboundOption): Field<any> => ({
  key: `weight-${inbound.id}`,
  label: 'subBalancers.weight',
  detail: nameOf(inbound),
  hint: 'subBalancers.weightHint',
  type: 'code',
  example: '1',
  half: true,
  via: {
    get: ({ typedWeights }) => typedWeights[inbound.id] ?? '',
    set: ({ typedWeights }, text) => (typedWeights[inbound.id] = text),
  },
  check: (values) => ((weightOf(values, inbound.id) ?? 1) > 0 ? undefined : 'subBalancers.weightFault'),
  when: (values) => isWeighted(values) && values.inboundIds?.includes(inbound.id),
})

export const balancerFields = (inbounds: InboundOption[]): Field<any>[] => [
  { key: 'remark', label: 'client.name', type: 'text', required: true, longest: 256 },
  inboundsField({ inbounds }),
  {
    key: 'strategy',
    label: 'routing.strategy',
    type: 'choice',
    options: optionsOf(strategies, 'balancer'),
    half: true,
  },
  { key: 'sortOrder', label: 'inbound.order', type: 'number', min: 1, half: true },
  ...inbounds.map(weightField),
]

const disabling: Deed = { title: 'disable', question: 'subBalancers.loseAsk', button: 'subBalancers.disable' }
const deletion: Deed = { title: 'delete', question: 'subBalancers.loseAsk', button: 'subBalancers.delete' }

export async function flip(balancer: Balancer) {
  if (balancer.enabled && !(await confirmedFor(disabling, [balancer.remark]))) return
  const path = pathOf(balancer)
  const save = async () => {
    const { record, state } = await api.getStored<Balancer>(path)
    await api.post(path, { ...record, enabled: !balancer.enabled }, { state })
  }
  await change(untilKept(save))
}
export async function remove(balancer: Balancer) {
  if (await confirmedFor(deletion, [balancer.remark])) await change(api.post(`${pathOf(balancer)}/del`))
}
