/** A day of the Persian calendar; months count from 1. */
export interface JalaliDay {
  year: number
  month: number
  day: number
}

const DAY = 86_400_000
const parts = new Intl.DateTimeFormat('en-u-ca-persian-nu-latn', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  timeZone: 'UTC',
})

/** The day of a moment at UTC. */
export function toJalali(ms: number): JalaliDay {
  const found = Object.fromEntries(parts.formatToParts(ms).map((part) => [part.type, Number(part.value)]))
  return { year: found.year!, month: found.month!, day: found.day! }
}

/** The beginning of the day at UTC; a day that the month hasn't got becomes its last. */
export function fromJalali({ year, month, day }: JalaliDay): number {
  const months = Math.min(month - 1, 6) * 31 + Math.max(0, month - 7) * 30
  const near = Date.UTC(year + 621, 2, 21) + (months + day - 1) * DAY
  // The year begins on one of three days, so the guess is off by one at most.
  const right = [0, -1, 1]
    .map((shift) => near + shift * DAY)
    .find((ms) => {
      const found = toJalali(ms)
      return found.month === month && found.day === day
    })
  return right ?? fromJalali({ year, month, day: day - 1 })
}
