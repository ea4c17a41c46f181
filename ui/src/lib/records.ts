/** Whatever order the members stand in. */
export function same(a: any, b: any): boolean {
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return Object.is(a, b)
  const keys = Object.keys(a)
  const alike = Array.isArray(a) === Array.isArray(b) && keys.length === Object.keys(b).length
  return alike && keys.every((key) => same(a[key], b[key]))
}

/**
 * An edit of `start`, made to `now`, which is the same record after others have changed it: only members that differ
 * between `start` and `edited` are taken from there. `clash` tells whether one of them was changed on both sides.
 */
export function merged<Values extends object>(edited: Values, start: Values, now: Values) {
  const values = { ...now }
  let clash = false
  for (const key of Object.keys({ ...start, ...edited }) as (keyof Values)[]) {
    if (same(edited[key], start[key])) continue
    values[key] = edited[key]
    clash ||= !same(now[key], start[key]) && !same(now[key], edited[key])
  }
  return { values, clash }
}
