import { confirmed, type Question } from '../parts/confirm.svelte'
import { ApiError, type Refusal } from './api'
import { change, wasMadeBefore } from './change.svelte'
import { between, count, isolated } from './format.svelte'
import { t, type TextKey } from './i18n.svelte'
import { live } from './live.svelte'
import { say, toast } from './toast.svelte'

export interface Skipped {
  name: string
  reason: string
}

const mostNamed = 3
const firstOf = (texts: string[], between: string) =>
  texts.slice(0, mostNamed).join(between) +
  (texts.length > mostNamed ? ` … ${isolated(`+${count(texts.length - mostNamed)}`)}` : '')

/** "anna, ben, carla … +22" */
export const listOf = (names: string[]) => firstOf(names.map(isolated), between(','))

/** What is about to be done, and to whom: "Delete: anna, ben, carla … +22". */
export const heading = (action: TextKey, names: string[]) => `${t(action)}: ${listOf(names)}`

/** The texts of an action on rows of a list. */
export interface Deed extends Pick<Question, 'harmless' | 'cutsOff'> {
  title: TextKey
  question: TextKey
  /** Takes the number of rows as the plural "count". */
  button: TextKey
}

/** Whether ending one client's connections may take a restart of the core. */
export const mayCutAll = () => Boolean(live.status?.xray.obstacle)

/** Asks before a deed, with the names above the question and their number on the button. */
export const confirmedFor = ({ title, question, button, ...manner }: Deed, names: string[], remark = '') =>
  confirmed({
    title: heading(title, names),
    text: [t(question), remark].filter(Boolean).join(' '),
    action: t(button, { count: names.length }),
    ...manner,
  })

/** "anna, ben: unlimited; carla: not found" */
export function reasonsOf(skipped: Skipped[]) {
  const names = new Map<string, string[]>()
  for (const { name, reason } of skipped) names.get(reason)?.push(name) ?? names.set(reason, [name])
  const reasons = [...names].map(([reason, names]) => [listOf(names), reason.trim()].filter(Boolean).join(': '))
  return firstOf(reasons, between(';'))
}

/** What holds once an action is done. Of all others the notice says that something has changed. */
const results: Partial<Record<TextKey, TextKey>> = {
  'bulk.several': 'done.added',
  'client.deleteDepleted': 'done.deleted',
  'client.deleteOrphans': 'done.deleted',
  delete: 'done.deleted',
  disable: 'state.deactive',
  enable: 'client.enabled',
  import: 'done.added',
  'inbound.empty': 'done.deleted',
  'inbound.resetTraffic': 'done.reset',
  panelUpdate: 'panelUpdate.running',
}
/** A single row shows by itself that it is switched or gone. Of several, some may stand on other pages. */
const showsItself = (action: TextKey, done: Done) =>
  ['enable', 'disable', 'delete'].includes(action) && done.length === 1

/** Who it was done to, or only how many where nobody knows their names. */
export type Done = string[] | { length: number }

/** "Disabled: anna, ben, carla … +22" */
export const resultOf = (action: TextKey, done: Done) =>
  `${t(results[action] ?? 'done.changed')}: ${Array.isArray(done) ? listOf(done) : count(done.length)}`

/**
 * Tells what became of an action: what holds now and for whom, who was left out and why, and any `warning`. What was
 * done at an earlier try may have been undone since, and is no news.
 */
export function tell(action: TextKey, done: Done, skipped: Skipped[] = [], warning = '', result = '') {
  const isFault = Boolean(skipped.length || warning)
  if (!isFault && wasMadeBefore()) return
  if (!isFault && !result && showsItself(action, done)) return say(resultOf(action, done))
  const held = result || (done.length || !isFault ? resultOf(action, done) : '')
  toast([held, reasonsOf(skipped), warning].filter(Boolean).join(' · '), isFault ? 'error' : undefined)
}

/**
 * For actions that the panel takes one at a time: goes on after a refusal, and tells of all together. `reasonOf` gives
 * the words for a refusal.
 */
export async function eachOf<Item>(
  action: TextKey,
  items: Item[],
  nameOf: (item: Item) => string,
  act: (item: Item) => Promise<unknown>,
  reasonOf = (_: Item, { reason }: Refusal) => reason,
) {
  const skipped: Skipped[] = []
  async function actOnAll() {
    for (const item of items) {
      await act(item).catch((error) => {
        if (!(error instanceof ApiError)) throw error
        skipped.push({ name: nameOf(item), reason: reasonOf(item, error) })
      })
    }
  }
  await change(actOnAll())
  const left = new Set(skipped.map(({ name }) => name))
  tell(
    action,
    items.map(nameOf).filter((name) => !left.has(name)),
    skipped,
  )
}
