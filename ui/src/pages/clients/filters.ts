import { t } from '../../lib/i18n.svelte'
import { nameOf } from '../../lib/inbounds'
import { optionsOf, type Field, type Option } from '../../parts/form'
import { inboundOptions, type Known } from './form'

/** Named like the members of the panel's query; texts with commas are any of these. */
const names = [
  ...['keys', 'inbound', 'protocol', 'group', 'autoRenew', 'hasTgId', 'hasComment'],
  ...['expiryFrom', 'expiryTo', 'usageFrom', 'usageTo'],
]
export const filtersOf = (query: URLSearchParams) =>
  Object.fromEntries(names.flatMap((name) => (query.get(name) ? [[name, query.get(name)!]] : [])))

export const given = (values: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(values).flatMap(([name, value]) => (value ? [[name, String(value)]] : [])))

/** What the form begins with; moments and amounts are numbers there. */
export const formValues = (filters: Record<string, string>) =>
  Object.fromEntries(
    names.map((name) => [name, /From|To$/.test(name) ? Number(filters[name]) || 0 : (filters[name] ?? '')]),
  )

/** What the list is narrowed to, by name. */
export function summaryOf({ keys, inbound, group, protocol }: Record<string, string>, { inbounds }: Known) {
  const names = inbounds.filter(({ id }) => inbound?.split(',').includes(String(id))).map(nameOf)
  return [keys && `${t('filter.keys')}: ${keys}`, ...names, group, protocol].filter(Boolean).join(', ')
}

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
