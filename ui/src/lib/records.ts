/** Whether two values are equal, whatever order their members stand in. */
export function same(a: any, b: any): boolean {
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return Object.is(a, b)
  const keys = Object.keys(a)
  const alike = Array.isArray(a) === Array.isArray(b) && keys.length === Object.keys(b).length
  return alike && keys.every((key) => same(a[key], b[key]))
}

export const isObject = (value: unknown): value is Record<string, any> =>
  typeof value === 'object' && !!value && !Array.isArray(value)

/** Something that both sides have changed. */
export interface Clash {
  /** Where it is, such as "routing.rules.2"; entries of lists count from 1. */
  place: string
  /** What the others have made of it; undefined if they have taken it away, as for the edit. */
  now: unknown
  edited: unknown
}

export interface Merged<Values> {
  values: Values
  clashes: Clash[]
}

/** Where both sides have changed it, the edit holds. */
export const mergedWhole = <Value>(edited: Value, start: Value, now: Value): Merged<Value> => ({
  values: edited,
  clashes: same(now, start) || same(now, edited) ? [] : [{ place: '', now, edited }],
})

/**
 * An edit of `start`, made to `now`, which is the same record after others have changed it: only members that differ
 * between `start` and `edited` are taken from there. `mergeMember` may look into those.
 */
export function merged<Values extends object>(
  edited: Values,
  start: Values,
  now: Values,
  mergeMember: typeof mergedWhole = mergedWhole,
): Merged<Values> {
  const values = { ...now }
  const clashes: Clash[] = []
  for (const key of Object.keys({ ...start, ...edited }) as (keyof Values & string)[]) {
    if (same(edited[key], start[key])) continue
    const member = mergeMember(edited[key], start[key], now[key])
    values[key] = member.values
    clashes.push(...member.clashes.map((clash) => ({ ...clash, place: clash.place ? `${key}.${clash.place}` : key })))
  }
  return { values, clashes }
}
