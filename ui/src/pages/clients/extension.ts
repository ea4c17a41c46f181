// More time and traffic. The panel adds both to the limits that a client has. After an end that has passed, the days
// count from now.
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
  fromNow: true
}
export const noExtension: Extension = { addDays: 0, addBytes: 0, fromNow: true }

const check = ({ addDays, addBytes }: Extension) => (addDays || addBytes ? undefined : 'form.required')

export const daysField: Field<Extension> = {
  key: 'addDays',
  label: 'bulk.addDays',
  type: 'number',
  min: -3650,
  max: 3650,
  half: true,
  addsDays: true,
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

/** A limit keeps its sign: the panel makes none where there is none, and takes none away. */
const moved = (limit: number, to: number) => (Math.sign(to) === Math.sign(limit) ? to : limit)

/** An end, or the time from the first use on, with so many days more. */
function withDays(end: number, days: number) {
  if (end <= 0) return end - days * DAY
  return daysLater(days > 0 && isExpired(end) ? live.now() : end, days)
}

/** The client as the panel will leave it. */
export function extended(client: ClientRow, { addDays, addBytes }: Extension): ClientRow {
  return {
    ...client,
    expiryTime: moved(client.expiryTime, withDays(client.expiryTime, addDays)),
    totalGB: moved(client.totalGB, client.totalGB + addBytes),
    enable: client.enable || Boolean(client.traffic?.endedBy),
  }
}

/** Names those of these clients for whom an extension was not enough. */
export async function stillUsedUp(emails: string[]) {
  const usedUp = new Set((await allRows(loadClients, { filter: 'depleted' })).map(({ email }) => email))
  const still = emails.filter((email) => usedUp.has(email))
  return still.length ? t('bulk.stillUsedUp', { count: count(still.length), names: listOf(still) }) : ''
}
