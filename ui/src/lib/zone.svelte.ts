// The panel's time zone, in which the pages show and take days. The server has the same rules: base/time/time_zone.h.
import { DAY } from './units'

/** The browser's own unless it is set. */
let zone = $state<string>()
export const zoneName = () => zone

const kept = new Map<string | undefined, Intl.DateTimeFormat>()
function partsIn(timeZone?: string): Intl.DateTimeFormat {
  if (!kept.has(timeZone)) {
    const two = '2-digit'
    const parts = { year: 'numeric', month: two, day: two, hour: two, minute: two, second: two } as const
    kept.set(timeZone, new Intl.DateTimeFormat('en-u-ca-gregory-nu-latn', { ...parts, hourCycle: 'h23', timeZone }))
  }
  return kept.get(timeZone)!
}

export function setZone(name?: string) {
  try {
    partsIn(name)
    zone = name
  } catch {} // an older browser doesn't know it
}

/** What the clocks of a zone show, as if they were those of UTC. */
function shownIn(timeZone: string | undefined, ms: number): number {
  if (isNaN(new Date(ms).getTime())) return NaN // the formatter would throw
  const found = Object.fromEntries(
    partsIn(timeZone)
      .formatToParts(ms)
      .map(({ type, value }) => [type, Number(value)]),
  )
  const { year, month, day, hour, minute, second } = found as Record<string, number>
  return Date.UTC(year!, month! - 1, day, hour, minute, second) + (ms % 1000)
}

/** What the panel's clocks show at a moment, as if they were those of UTC. */
export const shown = (ms: number) => shownIn(zone, ms)

/** The moment at which the panel's clocks show this: the first of two, or later by as much as they skip. */
export function momentOf(local: number): number {
  const offset = (ms: number) => shown(ms) - ms
  const before = offset(local - DAY)
  const after = offset(local + DAY)
  const isRight = (found: number) => offset(local - found) === found
  return local - (isRight(before) || !isRight(after) ? before : after)
}

/** The last second of the day that begins with this. The clocks may show its last hour twice. */
export const endOfDay = (local: number) => momentOf(local + DAY) - 1000

/** The same time of day so many days later. */
export const daysLater = (ms: number, days: number) => momentOf(shown(ms) + days * DAY)

/** Whether the browser's clocks show something else then. */
export const differsHere = (ms: number) => Boolean(shownIn(undefined, ms) - shown(ms))
