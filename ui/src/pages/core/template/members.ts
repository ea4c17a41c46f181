// Fields that look into a part of the template. It changes only where the operator changes a field: members that no
// field shows stay, and a field that is emptied takes its member away.
import { isPrefix } from '../../../lib/addresses'
import type { TextKey } from '../../../lib/i18n.svelte'
import type { Field, Section } from '../../../parts/form'
import { setAt, textsOf, valueAt, type Item } from './config'

/** Its key is the path to the member, with dots: "settings.peers.0.endpoint". */
export type Member = Field<Item> & {
  whenMissing?: unknown
}

const pathOf = ({ key }: Member) => key.split('.').map((step) => (/^\d+$/.test(step) ? Number(step) : step))
const isEmpty = (value: unknown) => (value ?? '') === '' || (Array.isArray(value) && !value.length)

function read(record: Item, member: Member) {
  const value = valueAt(record, pathOf(member)) ?? member.whenMissing
  if (member.type === 'list' || (member.type === 'choices' && !member.joined)) return textsOf(value)
  if (member.type === 'switch') return Boolean(value)
  return member.type === 'number' ? (value ?? null) : String(value ?? '')
}

const viaPath = (member: Member): Member['via'] => ({
  get: (record) => read(record, member),
  set: (record, value) => setAt(record, pathOf(member), isEmpty(value) ? undefined : value),
})

export const fieldsOf = (members: Member[]): Field<Item>[] =>
  members.map((member) => ({ via: viaPath(member), ...member }))
export const sectionOf = (values: Item, members: Member[], title?: TextKey): Section => ({
  title,
  values,
  fields: fieldsOf(members),
  summary: members.map(({ key }) => key),
})

/** The core takes anything for a domain, but no connection goes to "https://example.com" or "*.example.com". */
const isDomainEntry = (text: string) =>
  /^((regexp|geosite|ext(-\w+)?):.+|dotless:[^.]*|((domain|full|keyword):)?[\p{L}\p{M}\d_.-]+)$/u.test(text)
const isAddressEntry = (text: string) => /^!*(geoip|ext(-ip)?):./.test(text) || isPrefix(text.replace(/^!+|[[\]]/g, ''))

/** The lists that may name categories of the data files, such as "geosite:google". `tokens.svelte.ts` asks for them. */
export const siteLists = ['domain', 'domains'] as const
export const ipLists = ['ip', 'source', 'sourceIP', 'localIP', 'expectedIPs', 'expectIPs', 'unexpectedIPs'] as const

export const domainsMember = (key: (typeof siteLists)[number], label: TextKey): Member => ({
  key,
  label,
  hint: 'rule.domainsHint',
  type: 'list',
  checkEntry: (text) => (isDomainEntry(text) ? undefined : 'fault.entryDomain'),
})
/** `others` are entries that the core knows in this list alone. */
export const addressesMember = (key: (typeof ipLists)[number], label: TextKey, others: string[] = []): Member => ({
  key,
  label,
  hint: 'rule.ipsHint',
  type: 'list',
  checkEntry: (text) => (isAddressEntry(text) || others.includes(text) ? undefined : 'fault.entryAddress'),
})

/** The tag of an entry that takes the place of `old` among `items`. */
export const tagMember = (old: Item | undefined, items: Item[]): Member => ({
  key: 'tag',
  label: 'inbound.tag',
  type: 'code',
  required: true,
  half: true,
  check: ({ tag }) => (items.some((other) => other !== old && other.tag === tag) ? 'problem.sameTag' : undefined),
})
