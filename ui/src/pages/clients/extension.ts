// More time and traffic. The panel adds both to the limits that a client has, also to an end that is long past.
import { count } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { isExpired } from '../../lib/limits'
import { live } from '../../lib/live.svelte'
import { listOf } from '../../lib/outcome'
import type { ClientRow } from '../../lib/types'
import { DAY } from '../../lib/units'
import { daysLater } from '../../lib/zone.svelte'
import type { Field } from '../../parts/form'
import { allRows } from '../../parts/table'
import { loadClients } from './client'

export interface Extension {
  addDays: number
  addBytes: number
}
export const noExtension: Extension = { addDays: 0, addBytes: 0 }

const check = ({ addDays, addBytes }: Extension) => (addDays || addBytes ? undefined : 'form.required')

export const daysField: Field<Extension> = {
  key: 'addDays',
  label: 'bulk.addDays',
  type: 'number',
  min: -3650,
  max: 3650,
  half: true,
  check,
}
export const trafficField: Field<Extension> = {
  key: 'addBytes',
  label: 'bulk.addTraffic',
  type: 'bytes',
  signed: true,
  empty: '0',
  half: true,
  check,
}

export const hasLimits = ({ expiryTime, totalGB }: ClientRow) => expiryTime !== 0 || totalGB !== 0

/** What to send so that the days of an expired client count from today. The panel takes whole days only. */
export function fromToday({ expiryTime }: ClientRow, { addDays, addBytes }: Extension): Extension {
  const missed = addDays > 0 && isExpired(expiryTime) ? Math.round((live.now() - expiryTime) / DAY) : 0
  return { addDays: addDays + missed, addBytes }
}

/** A limit keeps its sign: the panel makes none where there is none, and takes none away. */
const moved = (limit: number, by: number) => (Math.sign(limit + by) === Math.sign(limit) ? limit + by : limit)

/** By how much days change an end, or the time from the first use on. */
const byDays = (end: number, days: number) => (end > 0 ? daysLater(end, days) - end : -days * DAY)

/** The client as the panel will leave it. */
export function extended(client: ClientRow, { addDays, addBytes }: Extension): ClientRow {
  return {
    ...client,
    expiryTime: moved(client.expiryTime, byDays(client.expiryTime, addDays)),
    totalGB: moved(client.totalGB, addBytes),
    enable: client.enable || Boolean(client.traffic?.endedBy),
  }
}

/** Names those of these clients for whom an extension was not enough. */
export async function stillUsedUp(emails: string[]) {
  const usedUp = new Set((await allRows(loadClients, { filter: 'depleted' })).map(({ email }) => email))
  const still = emails.filter((email) => usedUp.has(email))
  return still.length ? t('bulk.stillUsedUp', { count: count(still.length), names: listOf(still) }) : ''
}
