// The question before a save takes the place of what others have saved meanwhile. It tells both, in the form's words.
import { bytes, digits, isolated, listed, moment } from '../lib/format.svelte'
import { t, type TextKey } from '../lib/i18n.svelte'
import { same, type Clash } from '../lib/records'
import { asWord, labelsOf, shown, valueOf, type Field, type Section } from './form'
import { confirmed } from './confirm.svelte'

const longest = 80
const shortened = (text: string) => (text.length > longest ? `${text.slice(0, longest)}…` : text)
const line = (name: string, there: string, here: string) => t('form.overwriteLine', { name, there, here })

/** Of a list, only what the `other` side lacks. */
function inWords(field: Field<any>, value: any, other: any): string {
  if (field.type === 'switch') return t(value ? 'client.enabled' : 'state.deactive')
  if (field.type === 'number') return value || value === 0 ? digits(value) : '–'
  if (!value || value.length === 0) return '–'
  if (field.type === 'password' || field.type === 'secret') return '•••'
  if (field.type === 'bytes') return bytes(value)
  if (field.type === 'moment') return moment(value)
  if (!Array.isArray(value)) return isolated(shortened(labelsOf(field, value).join()))
  const entries = value.filter((one) => !other?.some?.((known: unknown) => same(known, one)))
  const words = field.type === 'list' ? entries.map((field.line ?? asWord).write) : labelsOf(field, entries)
  return listed(words.map(shortened)) || '–'
}

const valuesByField = (sections: Section[]) =>
  new Map(
    sections.flatMap(({ title = '', fields, values }) =>
      shown(fields, values).map((field) => [`${title} ${field.key}`, { field, value: valueOf(field, values) }]),
    ),
  )

type Fields = ReturnType<typeof valuesByField>

/**
 * Where an edit differs from what is there now: "Traffic quota: 13 GB (here: 50 GB)". With `start`, only what both have
 * changed since.
 */
export function differences(edited: Section[], now: Section[], start?: Section[]): string[] {
  const [mine, before] = [edited, start ?? []].map(valuesByField) as [Fields, Fields]
  return [...valuesByField(now)].flatMap(([key, { field, value }]) => {
    const [own, old] = [mine.get(key)?.value, before.get(key)?.value]
    if (same(value, own) || (start && (same(own, old) || same(value, old)))) return []
    const name = [t(field.label), field.detail && isolated(field.detail)].filter(Boolean).join(' · ')
    return line(name, inWords(field, value, own), inWords(field, own, value))
  })
}

/** For what no field shows, by the names that the editor has for it. */
export const inCode = (clashes: Clash[]) =>
  clashes.map(({ place, now, edited }) => {
    const [there, here] = [now, edited].map((value) => isolated(shortened(JSON.stringify(value) ?? '–')))
    return line(isolated(place), there!, here!)
  })

/** For an entry of a list, which `sectionsOf` gives fields. `name` tells which one it is. */
export function entryInWords<Entry>(
  { now, edited, place }: Clash,
  sectionsOf: (entry: Entry) => Section[],
  name: string,
): string[] {
  const state = (entry: unknown): TextKey => (entry === undefined ? 'form.entryDeleted' : 'form.entryChanged')
  if (now === undefined || edited === undefined) return [line(name, t(state(now)), t(state(edited)))]
  const found = differences(sectionsOf(edited as Entry), sectionsOf(now as Entry))
  return (found.length ? found : inCode([{ now, edited, place }])).map((one) => `${name} · ${one}`)
}

/** Asks before a save takes the place of what others have saved meanwhile; `there` tells what that is. */
export const agreedToOverwrite = (there: string[], title?: string) =>
  confirmed({
    title,
    text: [t('form.overwriteAsk'), ...there].join('\n'),
    action: t('core.overwrite'),
  })
