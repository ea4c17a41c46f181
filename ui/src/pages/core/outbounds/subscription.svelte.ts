// Lists of outbounds that others keep, and that the panel fetches again and again.
import { api } from '../../../lib/api'
import { change } from '../../../lib/change.svelte'
import { Job } from '../../../lib/job.svelte'
import { untilKept } from '../../../lib/kept'
import { confirmedFor, type Deed } from '../../../lib/outcome'
import type { Field, Section } from '../../../parts/form'
import type { Item } from '../template/config'
import { draft } from '../template/draft.svelte'

export interface Subscription {
  id?: number
  remark: string
  url: string
  enabled: boolean
  allowPrivate: boolean
  allowInsecure: boolean
  userAgent: string
  tagPrefix: string
  /** Seconds. */
  updateInterval: number
  /** Its outbounds stand before those of the template. */
  prepend: boolean
}
export interface SubscriptionRow extends Subscription {
  id: number
  outboundCount: number
  /** Seconds since 1970; 0 is never. */
  lastUpdated: number
  lastError: string
}

export const newSubscription: Subscription = {
  remark: '',
  url: '',
  enabled: true,
  allowPrivate: false,
  allowInsecure: false,
  userAgent: '',
  tagPrefix: '',
  updateInterval: 600,
  prepend: false,
}

const root = 'xray/outbound-subs'
const isAddress = (url: string) => /^https?:\/\/[^\s/]/i.test(url.trim()) && URL.canParse(url.trim())

export function nameOf({ remark, url }: Subscription) {
  return remark || (URL.canParse(url) ? new URL(url).host : url)
}

export const listSubscriptions = async () => (await api.get<SubscriptionRow[] | null>(root)) ?? []
export const storedSubscription = (id: number) => api.getStored<Subscription>(`${root}/${id}`)

/** Whether the outbound that takes what no rule names may come from it. */
export const bringsDefault = ({ enabled, prepend, outboundCount }: SubscriptionRow) =>
  enabled && prepend && outboundCount > 0

class Subscriptions {
  all = $state.raw<SubscriptionRow[]>()
  haveDefault = $derived(this.all?.some(bringsDefault))

  async load() {
    this.all = await listSubscriptions()
    await draft.load() // which has their outbounds
  }
}
export const subscriptions = new Subscriptions()

const formOf = ({ remark, url, userAgent, tagPrefix, ...rest }: Subscription) => ({
  remark,
  url: url.trim(),
  userAgent,
  tagPrefix,
  ...Object.fromEntries(
    (['enabled', 'allowPrivate', 'allowInsecure', 'updateInterval', 'prepend'] as const).map((key) => [
      key,
      String(rest[key]),
    ]),
  ),
})

/** The outbounds that the address gives now; nothing is kept. */
export const preview = async (subscription: Subscription) =>
  (await api.postForm<Item[] | null>(`${root}/parse`, formOf(subscription))) ?? []

const fetches = new Map<number, Job>()
/** It outlives the page, as the fetch does. */
export function fetchOf(id: number) {
  const job = fetches.get(id) ?? new Job()
  fetches.set(id, job)
  return job
}
export const refresh = (id: number) => fetchOf(id).run(() => change(api.postForm(`${root}/${id}/refresh`)))

/** Fetches what another address or another way to it may have changed. */
export async function saveSubscription(values: Subscription, stored: Subscription, state?: string) {
  const path = stored.id ? `${root}/${stored.id}` : root
  const saved = await change(api.postForm<SubscriptionRow | undefined>(path, formOf(values), { state }))
  const source = ({ url, userAgent, allowPrivate, allowInsecure }: Subscription) =>
    [url, userAgent, allowPrivate, allowInsecure].join()
  const id = stored.id ?? saved?.id
  if (id && source(values) !== source(stored)) void refresh(id)
}

export const move = (id: number, dir: 'up' | 'down') => change(api.postForm(`${root}/${id}/move`, { dir }))

const disabling: Deed = { title: 'disable', question: 'outboundSubs.loseAsk', button: 'outboundSubs.disable' }
const deletion: Deed = { title: 'delete', question: 'outboundSubs.loseAsk', button: 'outboundSubs.delete' }

export async function flip(subscription: SubscriptionRow) {
  const { enabled, outboundCount, id } = subscription
  if (enabled && outboundCount && !(await confirmedFor(disabling, [nameOf(subscription)]))) return
  const save = async () => {
    const { record, state } = await storedSubscription(id)
    await api.postForm(`${root}/${id}`, formOf({ ...record, enabled: !enabled }), { state })
  }
  await change(untilKept(save))
}
export async function remove(subscription: SubscriptionRow) {
  if (await confirmedFor(deletion, [nameOf(subscription)])) await change(api.postForm(`${root}/${subscription.id}/del`))
}

export const subscriptionSections = (values: Subscription): Section<Subscription>[] => [
  {
    values,
    fields: [
      {
        key: 'url',
        label: 'dns.address',
        hint: 'outboundSubs.urlHint',
        type: 'code',
        example: 'https://example.com/sub/abc',
        required: true,
        check: ({ url }) => (isAddress(url) ? undefined : 'fault.url'),
      },
      { key: 'remark', label: 'client.name', type: 'text', half: true },
      {
        key: 'updateInterval',
        label: 'outboundSubs.every',
        type: 'number',
        min: 1,
        unit: 'unit.minutes',
        half: true,
        via: {
          get: ({ updateInterval }) => updateInterval && Math.ceil(updateInterval / 60),
          set: (values, minutes) => (values.updateInterval = minutes && minutes * 60),
        },
      },
    ] satisfies Field<Subscription>[],
  },
  {
    title: 'settings.rare',
    values,
    summary: ['tagPrefix', 'userAgent', 'prepend', 'allowPrivate', 'allowInsecure'],
    fields: [
      {
        key: 'tagPrefix',
        label: 'outboundSubs.prefix',
        hint: 'outboundSubs.prefixHint',
        type: 'code',
        example: 'sub1-',
        half: true,
      },
      { key: 'userAgent', label: 'outboundSubs.agent', type: 'code', half: true },
      {
        key: 'prepend',
        label: 'outboundSubs.prepend',
        type: 'switch',
        warn: ({ prepend }) => (prepend ? 'outboundSubs.prependWarn' : undefined),
      },
      { key: 'allowPrivate', label: 'outboundSubs.private', type: 'switch' },
      {
        key: 'allowInsecure',
        label: 'outboundSubs.insecure',
        type: 'switch',
        warn: ({ allowInsecure }) => (allowInsecure ? 'outboundSubs.insecureWarn' : undefined),
      },
    ] satisfies Field<Subscription>[],
  },
]
