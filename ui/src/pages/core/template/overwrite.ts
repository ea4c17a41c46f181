// The question before a save takes the place of what others have changed in the template, in the words of its pages.
import { count, isolated } from '../../../lib/format.svelte'
import { t } from '../../../lib/i18n.svelte'
import { isObject, type Clash } from '../../../lib/records'
import type { Section } from '../../../parts/form'
import { agreedToOverwrite, differences, entryInWords, inCode } from '../../../parts/overwrite'
import { outbounds } from '../outbounds/outbound'
import { balancers } from '../routing/balancer'
import { rules, strategy } from '../routing/rule'
import { lists, type Config } from './config'
import { answers, servers } from './dns'
import { log, statistics } from './general'
import { fieldsOf } from './members'

const kinds = [rules, balancers, outbounds, servers]
const settings = fieldsOf([...log, ...statistics, strategy, ...answers])
const sectionsOf = (values: Config): Section[] => [{ values, fields: settings }]

const isIn = (place: string, whole: string) => `${place}.`.startsWith(`${whole}.`)
const isSetting = ({ place }: Clash) =>
  settings.some(({ key, names = [key] }) => names.some((name) => isIn(place, name)))

function nameOf(entry: unknown) {
  const name = isObject(entry) ? entry.comment || entry.tag || entry.address : entry
  return name ? ` · ${isolated(String(name))}` : ''
}

function inWords(clash: Clash): string[] {
  const kind = kinds.find(({ list }) => isIn(clash.place, lists[list].join('.')))
  const number = Number(clash.place.split('.').at(-1))
  const isUnfit = [clash.now, clash.edited].includes(null) // as only the editor can write it
  if (!kind || !number || isUnfit) return inCode([clash])
  const name = `${t(kind.nth, { number: count(number) })}${nameOf(clash.edited ?? clash.now)}`
  return entryInWords(clash, (entry: any) => kind.sections(kind.open?.(entry) ?? entry), name)
}

/** `sides` are the edit, what it began with, and what is there now. */
export const agreedToReplace = (clashes: Clash[], sides: [Config, Config, Config]) => {
  const [edited, start, now] = sides.map(sectionsOf) as [Section[], Section[], Section[]]
  const others = clashes.filter((clash) => !isSetting(clash))
  return agreedToOverwrite([...differences(edited, now, start), ...others.flatMap(inWords)])
}
