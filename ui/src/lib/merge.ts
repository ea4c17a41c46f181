// Two edits of one record. Others may have added a rule while this browser added another: both stay.
import { isObject, merged, mergedWhole, same, type Clash, type Merged } from './records'

/** The longest row of entries that both lists have in the same order, as pairs of their places. */
function commonOf(a: unknown[], b: unknown[]) {
  const lengths = Array.from({ length: a.length + 1 }, () => new Uint32Array(b.length + 1))
  const lengthAt = (i: number, j: number) => lengths[i]![j]!
  for (let i = a.length - 1; i >= 0; i--)
    for (let j = b.length - 1; j >= 0; j--)
      lengths[i]![j] = same(a[i], b[j]) ? lengthAt(i + 1, j + 1) + 1 : Math.max(lengthAt(i + 1, j), lengthAt(i, j + 1))

  const pairs: [number, number][] = []
  for (let i = 0, j = 0; lengthAt(i, j);) {
    if (same(a[i], b[j])) pairs.push([i++, j++])
    else if (lengthAt(i + 1, j) >= lengthAt(i, j + 1)) i++
    else j++
  }
  return pairs
}

/** For each entry of `start`: what an edit of that list has in its place, and what it has put before it. */
function editsOf(start: unknown[], edited: unknown[]) {
  const edits: { inPlace: unknown[]; before: unknown[] }[] = []
  let there = 0
  for (const [index, place] of [...commonOf(start, edited), [start.length, edited.length] as const]) {
    const changed = edited.slice(there, place)
    while (edits.length < index) edits.push({ inPlace: changed.splice(0, 1), before: [] })
    edits.push({ inPlace: edited.slice(place, place + 1), before: changed })
    there = place + 1
  }
  return edits
}

function mergedLists(edited: unknown[], start: unknown[], now: unknown[]): Merged<unknown[]> {
  const theirs = editsOf(start, now)
  const clashes: Clash[] = []
  const values = editsOf(start, edited).flatMap(({ inPlace, before }, index) => {
    const there = theirs[index]!
    const added = before.filter((one) => !there.before.some((other) => same(one, other)))
    const old = start.slice(index, index + 1)
    const place = same(inPlace, old) ? { values: there.inPlace, clashes: [] } : mergedWhole(inPlace, old, there.inPlace)
    if (place.clashes.length) clashes.push({ place: String(index + 1), now: there.inPlace[0], edited: inPlace[0] })
    return [...there.before, ...added, ...place.values]
  })
  return { values, clashes }
}

/** As `merged`, but it looks into all members and lists. An entry of a list, such as a rule, is taken as a whole. */
export function mergedDeep<Value>(edited: Value, start: Value, now: Value): Merged<Value>
export function mergedDeep(edited: any, start: any, now: any): Merged<any> {
  if (isObject(edited) && isObject(now)) return merged(edited, start ?? {}, now, mergedDeep)
  if (Array.isArray(edited) && Array.isArray(now)) return mergedLists(edited, start ?? [], now)
  return mergedWhole(edited, start, now)
}
