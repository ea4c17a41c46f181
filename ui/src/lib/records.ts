/** Whether two values are equal, whatever order their members stand in. */
export function same(a: any, b: any): boolean {
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return Object.is(a, b)
  const keys = Object.keys(a)
  const alike = Array.isArray(a) === Array.isArray(b) && keys.length === Object.keys(b).length
  return alike && keys.every((key) => same(a[key], b[key]))
}

export interface Merged<Values> {
  values: Values
  /** Something was changed on both sides. */
  clash: boolean
}

/** Where both sides have changed it, the edit holds. */
export const mergedWhole = <Value>(edited: Value, start: Value, now: Value): Merged<Value> => ({
  values: edited,
  clash: !same(now, start) && !same(now, edited),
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
  let clash = false
  for (const key of Object.keys({ ...start, ...edited }) as (keyof Values)[]) {
    if (same(edited[key], start[key])) continue
    const member = mergeMember(edited[key], start[key], now[key])
    values[key] = member.values
    clash ||= member.clash
  }
  return { values, clash }
}
