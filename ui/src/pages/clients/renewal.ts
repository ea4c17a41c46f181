// The part of a client's form that says how long it lasts, and when it begins anew.
import { api } from '../../lib/api'
import { ipLimitWarning } from '../../lib/fail2ban.svelte'
import { moment, weekday } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { resetsOnDay, trafficResets } from '../../lib/inbounds'
import type { Client, ClientRow, Renewal } from '../../lib/types'
import { DAY } from '../../lib/units'
import { optionsOf, swap, type Field, type Section } from '../../parts/form'

/** Compares with 0, so that a field that is being retyped (null or NaN) keeps its kind of renewal and stays shown. */
function renewalOf({ reset, resetDay, resetWeekday }: Renewal) {
  if (resetDay !== 0) return 'monthly'
  if (resetWeekday !== 0) return 'weekly'
  return reset !== 0 ? 'days' : 'none'
}
function setRenewal(client: Client, renewal: ReturnType<typeof renewalOf>) {
  if (swap(client, ['reset', 'resetDay', 'resetWeekday', 'resetMax'], renewalOf(client), renewal)) return
  client.reset = renewal === 'days' ? 30 : 0
  client.resetDay = renewal === 'monthly' ? 1 : 0
  client.resetWeekday = renewal === 'weekly' ? 1 : 0
  if (renewal === 'none') client.resetMax = 0
}

type Renewing = Renewal & Pick<Client, 'expiryTime'> & Pick<ClientRow, 'traffic'>

/** Whether the client's end is but his next renewal. That also enables whoever an operator has switched off. */
export const renews = ({ traffic, expiryTime, resetMax, ...rule }: Renewing) =>
  expiryTime > 0 && renewalOf({ ...rule, resetMax }) !== 'none' && !(resetMax && (traffic?.resetCount ?? 0) >= resetMax)

/** A 0 would end the renewal, and take its field from under the cursor. */
const notZero = (key: 'reset' | 'resetDay') => ({
  get: (client: Client) => client[key],
  set: (client: Client, number: number) => (client[key] = number === 0 ? NaN : number),
})

/** The days replace the date, which returns when they are erased. -Infinity stands for invalid days, and is a fault. */
function setDays(client: Client, days?: number) {
  const known = swap(
    client,
    ['expiryTime'],
    client.expiryTime < 0 ? 'days' : 'date',
    days === undefined ? 'date' : 'days',
  )
  if (days !== undefined) client.expiryTime = days > 0 ? -days * DAY : -Infinity
  else if (!known) client.expiryTime = 0
}

interface Preview {
  renewAt: string
  nextExpiry: string
  canRenew: boolean
  delayedStart: boolean
}
async function preview({ expiryTime, reset, resetDay, resetWeekday, resetMax }: Client, resetCount: number) {
  const asked = { expiryTime, reset, resetDay, resetWeekday, resetMax, resetCount }
  const { renewAt, nextExpiry, canRenew, delayedStart } = await api.post<Preview>('clients/renewalPreview', asked)
  if (delayedStart) return t('client.renewsLater')
  if (!renewAt) return t('client.renewsNot')
  if (!canRenew) return t('client.renewsNoMore')
  return t('client.renewsAt', { when: moment(Date.parse(renewAt)), until: moment(Date.parse(nextExpiry)) })
}

const limit = { type: 'number', min: 0, half: true, hint: 'client.addressesHint' } as const
const dayOfMonth = { label: 'inbound.resetDay', type: 'number', min: 1, max: 31, half: true } as const

const fields = (traffic: ClientRow['traffic']): Field<any>[] => [
  {
    key: 'limitIp',
    label: 'client.addresses',
    ...limit,
    hint: 'client.addressesMtproto',
    warn: (client) => ipLimitWarning(client.limitIp),
  },
  { key: 'limitHwid', label: 'client.devicesLimit', ...limit, hint: 'client.devicesLimitHint' },
  {
    key: 'days',
    label: 'client.days',
    hint: 'client.daysHint',
    type: 'number',
    min: 1,
    max: 36_500,
    optional: true,
    via: {
      get: ({ expiryTime }) => (expiryTime < 0 ? Math.ceil(-expiryTime / DAY) : undefined),
      set: setDays,
    },
  },
  {
    key: 'renewal',
    label: 'client.renewal',
    type: 'choice',
    options: optionsOf(['none', 'days', 'weekly', 'monthly'], 'renewal'),
    half: true,
    warn(client) {
      if (renewalOf(client) !== 'none' && client.expiryTime === 0) return 'client.renewsNot'
      const isSwitchedOff = !client.enable && !traffic?.endedBy
      return isSwitchedOff && renews({ ...client, traffic }) ? 'client.renewalEnables' : undefined
    },
    via: { get: renewalOf, set: setRenewal },
  },
  {
    key: 'reset',
    label: 'client.period',
    type: 'number',
    min: 1,
    unit: 'unit.days',
    half: true,
    via: notZero('reset'),
    when: (client) => renewalOf(client) === 'days',
  },
  { key: 'resetDay', ...dayOfMonth, via: notZero('resetDay'), when: (client) => renewalOf(client) === 'monthly' },
  {
    key: 'resetWeekday',
    label: 'client.weekday',
    type: 'choice',
    options: [1, 2, 3, 4, 5, 6, 7].map((value) => ({ value, label: weekday(value) })),
    half: true,
    when: (client) => renewalOf(client) === 'weekly',
  },
  { key: 'resetMax', label: 'client.renewals', ...limit, when: (client) => renewalOf(client) !== 'none' },
  {
    key: 'trafficReset',
    label: 'inbound.reset',
    type: 'choice',
    options: optionsOf(trafficResets, 'reset'),
    half: true,
  },
  { key: 'trafficResetDay', ...dayOfMonth, when: resetsOnDay },
]

/** `traffic` is that of a client who is there, and tells how often he has renewed so far. */
export const limitsAndRenewal = (client: Client, traffic?: ClientRow['traffic']): Section => ({
  title: 'client.limits',
  values: client,
  summary: ['limitIp', 'limitHwid', 'days', 'renewal', 'trafficReset'],
  tools:
    renewalOf(client) === 'none'
      ? []
      : [{ label: 'client.renewalPreview', run: () => preview(client, traffic?.resetCount ?? 0) }],
  fields: fields(traffic),
})
