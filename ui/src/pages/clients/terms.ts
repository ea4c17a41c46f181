// What a notice says after clients were extended.
import { bytes, date, duration, leftToRight } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { listOf } from '../../lib/outcome'
import { DAY } from '../../lib/units'
import { currentClient, type Whom } from './client'
import type { Extension } from './extension'
import { endOf } from './state'

const withTerms = (names: string[], terms: (string | 0 | false)[]) =>
  `${listOf(names)}: ${terms.filter(Boolean).join(' · ')}`

const moreDays = (days: number) => (days > 0 ? t('form.days', { days }) : duration((days * DAY) / 1000))
const moreTraffic = (amount: number) => leftToRight((amount > 0 ? '+' : '-') + bytes(Math.abs(amount)))

/**
 * "anna: until Jan 30, 2027", as the panel has it now. Several have different ends, so they are told what they got:
 * "anna, ben: +30 days".
 */
export async function termsAfter(clients: Whom[], { addDays, addBytes }: Pick<Extension, 'addDays' | 'addBytes'>) {
  if (clients.length > 1) {
    const names = clients.map(({ email }) => email)
    return withTerms(names, [addDays && moreDays(addDays), addBytes && moreTraffic(addBytes)])
  }
  const client = await currentClient(clients[0]!)
  const end = endOf(client, (ms) => t('tokens.until', { date: date(ms) }))
  return withTerms([client.email], [addDays && end, addBytes && bytes(client.totalGB)])
}
