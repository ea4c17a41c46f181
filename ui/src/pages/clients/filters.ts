// What the list of clients can be sorted by and narrowed to, in the panel's words. It ignores any that it doesn't know.
import { t } from '../../lib/i18n.svelte'
import { nameOf } from '../../lib/inbounds'
import { optionsOf, type Field, type Option } from '../../parts/form'
import type { Column } from '../../parts/table'
import { inboundOptions, type Known } from './form'

export const columns: Column<any>[] = [
  { title: 'client', sort: 'email' },
  { title: 'client.usage', sort: 'traffic', descends: true },
  { title: 'client.expiry', sort: 'expiryTime', wide: true },
  { title: 'client.lastOnline', sort: 'lastOnline', descends: true, spare: true },
  { title: 'menu.inbounds', sort: 'inboundIds', descends: true, spare: true },
  { title: 'actions', number: true },
]
export const states = [
  ['online', 'onlineCount', 'state.online'],
  ['active', 'active', 'state.active'],
  ['expiring', 'expiringCount', 'state.expiring'],
  ['depleted', 'depletedCount', 'state.ended'],
  ['deactive', 'deactiveCount', 'state.deactive'],
  ['noServer', 'noServerCount', 'hindrance.noServer'],
] as const

const allFilters = () => filterFields({ inbounds: [], groups: [], hosts: [] })

export const filtersOf = (query: URLSearchParams) =>
  Object.fromEntries(allFilters().flatMap(({ key }) => (query.get(key) ? [[key, query.get(key)!]] : [])))

export const given = (values: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(values).flatMap(([name, value]) => (value ? [[name, String(value)]] : [])))

/** What the form begins with; moments and amounts are numbers there. */
export const formValues = (filters: Record<string, string>) =>
  Object.fromEntries(
    allFilters().map(({ key, type }) => [
      key,
      ['bytes', 'moment'].includes(type) ? Number(filters[key]) || 0 : (filters[key] ?? ''),
    ]),
  )

/** What the list is narrowed to, by name. */
export function summaryOf({ keys, inbound, group, protocol }: Record<string, string>, { inbounds }: Known) {
  const names = inbounds.filter(({ id }) => inbound?.split(',').includes(String(id))).map(nameOf)
  return [keys && `${t('filter.keys')}: ${keys}`, ...names, group, protocol].filter(Boolean).join(', ')
}

/** Their keys are members of the panel's query; texts with commas are any of these. */
export function filterFields({ inbounds, groups }: Known): Field<any>[] {
  const either = (yes: string, no: string): Option[] => [
    { value: '', label: t('client.all') },
    { value: yes, label: t('filter.with') },
    { value: no, label: t('filter.without') },
  ]
  return [
    {
      key: 'inbound',
      label: 'menu.inbounds',
      type: 'choices',
      joined: true,
      options: inboundOptions(inbounds).map((one) => ({ ...one, value: String(one.value) })),
    },
    { key: 'group', label: 'menu.groups', type: 'choices', joined: true, options: optionsOf(groups) },
    {
      key: 'protocol',
      label: 'inbound.protocol',
      type: 'choices',
      joined: true,
      options: optionsOf([...new Set(inbounds.map(({ protocol }) => protocol))]),
    },
    { key: 'autoRenew', label: 'client.renewal', type: 'choice', options: either('on', 'off'), half: true },
    { key: 'hasComment', label: 'client.comment', type: 'choice', options: either('yes', 'no'), half: true },
    { key: 'hasTgId', label: 'client.telegram', type: 'choice', options: either('yes', 'no') },
    { key: 'usageFrom', label: 'filter.usageFrom', type: 'bytes', empty: '0', half: true },
    { key: 'usageTo', label: 'filter.usageTo', type: 'bytes', half: true },
    { key: 'expiryFrom', label: 'filter.expiryFrom', type: 'moment' },
    { key: 'expiryTo', label: 'filter.expiryTo', type: 'moment' },
    { key: 'keys', label: 'filter.keys', type: 'code' },
  ]
}
