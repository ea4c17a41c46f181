import { isIPv4, isIPv6, isPrefix } from '../../../lib/addresses'
import { subscriptionFormats } from '../../../lib/formats'
import { isSet } from '../../../parts/form'
import type { Settings } from './setting'

// The panel's own rules, told before anything is sent. Each gives the key of the fault's text.

const value = (settings: Settings, key: string) => String(settings[key] ?? '').trim()

export const address = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  return !text || isIPv4(text) || isIPv6(text) ? undefined : 'fault.address'
}

/** A list of addresses and prefixes; `zones` lets "fe80::1%eth0" pass. */
export const prefixes =
  (key: string, zones = false) =>
  (settings: Settings) =>
    value(settings, key)
      .split(',')
      .map((entry) => entry.trim())
      .filter(Boolean)
      .every((entry) => isPrefix(zones && !entry.includes('/') ? entry.replace(/%.+$/, '') : entry))
      ? undefined
      : 'fault.prefixes'

/** A list of ids, as a service numbers its users and chats. */
export const ids =
  (key: string, id = /^\d+$/) =>
  (settings: Settings) =>
    value(settings, key)
      .split(',')
      .every((entry) => !entry.trim() || id.test(entry.trim()))
      ? undefined
      : 'fault.ids'

const isWildcard = (address: string) => ['', '0.0.0.0', '::'].includes(address)

/** Panel and subscriptions can't share one door. */
export function ports(settings: Settings) {
  const [web, sub] = [value(settings, 'webListen'), value(settings, 'subListen')]
  const meet = web === sub || isWildcard(web) || isWildcard(sub)
  return settings.webPort === settings.subPort && meet ? 'fault.samePort' : undefined
}

const bare = (path: string) => path.replace(/^\/+|\/+$/g, '')

export const path = (key: string) => (settings: Settings) => {
  const text = String(settings[key] ?? '')
  if (/[\\\x00-\x20\x7f]/.test(text)) return 'fault.path'
  const others = subscriptionFormats.filter((format) => `${format.key}Path` !== key && settings[`${format.key}Enable`])
  const isTaken = others.some((format) => bare(value(settings, `${format.key}Path`)) === bare(text))
  return key !== 'webBasePath' && isTaken ? 'fault.samePath' : undefined
}

/** A certificate is of no use without its key, and the other way round. */
export const pair = (one: string, other: string) => (settings: Settings) =>
  !value(settings, one) && value(settings, other) ? 'fault.pair' : undefined

/** Whether a secret is there while its switch is on. The panel keeps one that comes empty, and null clears it. */
export const secret = (key: string, on: string) => (settings: Settings) =>
  !settings[on] || settings[key] || (settings[key] !== null && isSet(key, settings)) ? undefined : 'form.required'

/** What may stand in the fields of a schedule: seconds, minutes, hours, days, months and weekdays. */
const moments = [
  '[0-5]?\\d',
  '[0-5]?\\d',
  '[01]?\\d|2[0-3]',
  '0?[1-9]|[12]\\d|3[01]',
  '0?[1-9]|1[0-2]|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec',
  '[0-6]|sun|mon|tue|wed|thu|fri|sat',
]
const [seconds, ...others] = moments.map((moment) => {
  const part = `(\\*|(${moment})(-(${moment}))?)(/\\d+)?`
  return `${part}(,${part})*`
})
const fields = new RegExp(`^(${seconds} +)?${others.join(' +')}$`, 'i')

/** Five or six fields, or a descriptor; empty is the usual schedule. */
export const schedule = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  const every = /^@every +(\d+(\.\d+)?(h|ms|m|s))+$/
  const descriptor = /^@(yearly|monthly|weekly|daily|midnight|hourly)$/
  return !text || every.test(text) || descriptor.test(text) || fields.test(text) ? undefined : 'fault.schedule'
}

export const zone = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  if (!text || text === 'Local') return undefined
  try {
    new Intl.DateTimeFormat('en', { timeZone: text })
    return undefined
  } catch {
    return 'fault.zone'
  }
}

/** Mails without a sender come from the user of the mail server. */
export const sender = (key: string, user: string) => (settings: Settings) =>
  value(settings, key) || value(settings, user) ? mail(key)(settings) : 'form.required'

/** "anna@example.com" or "Anna <anna@example.com>". */
export const mail = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  const bare = /<([^<>]+)>$/.exec(text)?.[1] ?? text
  return !text || /^[^\s@<>,]+@[^\s@<>,]+$/.test(bare) ? undefined : 'fault.mail'
}

export const url = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  return !text || (/^https?:\/\//i.test(text) && URL.canParse(text)) ? undefined : 'fault.url'
}

export const json = (key: string) => (settings: Settings) => {
  const text = value(settings, key)
  try {
    if (text) JSON.parse(text)
    return undefined
  } catch {
    return 'fault.json'
  }
}
