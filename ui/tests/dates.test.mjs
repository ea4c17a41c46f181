import assert from 'node:assert/strict'
import { test } from 'node:test'
import { load } from './load.mjs'

test('days of the Persian calendar are those of ours, leap years included', async () => {
  const { fromJalali, toJalali } = await load('src/lib/jalali.ts')
  const cases = [
    ['2024-03-20', [1403, 1, 1]],
    ['2025-03-20', [1403, 12, 30]],
    ['2025-03-21', [1404, 1, 1]],
    ['2026-12-26', [1405, 10, 5]],
  ]
  for (const [date, [year, month, day]] of cases) {
    assert.deepEqual(toJalali(Date.parse(date)), { year, month, day })
    assert.equal(new Date(fromJalali({ year, month, day })).toISOString().slice(0, 10), date)
  }
  assert.equal(fromJalali({ year: 1404, month: 12, day: 31 }), fromJalali({ year: 1404, month: 12, day: 29 }))
})

test('a moment that no calendar holds leaves the page standing', async () => {
  const { moment } = await load('src/lib/format.svelte.ts')
  assert.equal(moment(1.8e18), '–')
})
