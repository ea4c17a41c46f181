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

test("days are those of the panel's time zone, whatever the browser's is", async () => {
  const { daysLater, endOfDay, momentOf, setZone, shown } = await load('src/lib/zone.svelte.ts')
  const cases = [
    // Zone, what its clocks show, and when that is.
    ['Asia/Tehran', '2026-04-30T23:59:59', '2026-04-30T20:29:59'],
    ['Pacific/Kiritimati', '2026-05-01T00:00:00', '2026-04-30T10:00:00'],
    ['Pacific/Honolulu', '2026-04-30T23:59:59', '2026-05-01T09:59:59'],
    // The clocks skip an hour, or show it twice.
    ['Europe/Berlin', '2026-03-29T02:30:00', '2026-03-29T01:30:00', '2026-03-29T03:30:00'],
    ['Europe/Berlin', '2026-10-25T02:30:00', '2026-10-25T00:30:00'],
    ['America/Havana', '2026-03-08T00:00:00', '2026-03-08T05:00:00', '2026-03-08T01:00:00'],
    ['America/Havana', '2026-11-01T00:30:00', '2026-11-01T04:30:00'],
  ]
  for (const [zone, local, utc, back = local] of cases) {
    setZone(zone)
    assert.equal(new Date(momentOf(Date.parse(`${local}Z`))).toISOString().slice(0, 19), utc, `${zone} ${local}`)
    assert.equal(new Date(shown(Date.parse(`${utc}Z`))).toISOString().slice(0, 19), back, `${zone} ${utc}`)
  }
  // The clocks are set back at midnight, or forward.
  setZone('Africa/Cairo')
  for (const [day, end] of [
    ['2027-10-28', '2027-10-28T21:59:59'],
    ['2027-04-29', '2027-04-29T21:59:59'],
  ])
    assert.equal(new Date(endOfDay(Date.parse(day))).toISOString().slice(0, 19), end)
  setZone('Europe/Berlin')
  const end = momentOf(Date.parse('2026-03-15T23:59:59Z'))
  assert.equal(daysLater(end, 30), momentOf(Date.parse('2026-04-14T23:59:59Z')))
})
