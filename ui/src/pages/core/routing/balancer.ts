import { t } from '../../../lib/i18n.svelte'
import { strategies } from '../../../lib/outbounds'
import { optionsOf, type Option } from '../../../parts/form'
import { bringsDefault, listSubscriptions, nameOf } from '../outbounds/subscription.svelte'
import { itemsOf, textsOf, type Item } from '../template/config'
import { draft } from '../template/draft.svelte'
import type { EntryKind } from '../template/entry'
import { sectionOf, tagMember, type Member } from '../template/members'
import { needsObservatory } from '../template/problems'

export const strategyName = (type = 'random') => optionsOf([type], 'balancer')[0]!.label

/** A balancer takes all outbounds whose tag begins so: one word stands for a whole subscription. */
async function selectable(): Promise<Option[]> {
  const tags = optionsOf(draft.outboundTags)
  const lists = draft.subscribed.length ? await listSubscriptions() : []
  return [...lists.map((one) => ({ value: one.tagPrefix, label: `${nameOf(one)} (${one.tagPrefix}…)` })), ...tags]
}

/** Where connections go when no outbound of the balancer answers. By itself, the core takes the default outbound. */
async function lastResorts(): Promise<Option[]> {
  const blocks = (tag: string) =>
    itemsOf(draft.config, 'outbounds').some((outbound) => outbound.tag === tag && outbound.protocol === 'blackhole')
  const lists = draft.subscribed.length ? await listSubscriptions() : []
  const all = lists.some(bringsDefault) ? draft.subscribed : itemsOf(draft.config, 'outbounds')
  return [
    { value: '', label: t('balancer.toDefault', { tag: all[0]?.tag ?? '–' }) },
    ...draft.outboundTags.filter(blocks).map((tag) => ({ value: tag, label: t('balancer.block', { tag }) })),
    ...optionsOf(draft.outboundTags.filter((tag) => !blocks(tag))),
  ]
}

const members: Member[] = [
  {
    key: 'strategy.type',
    label: 'routing.strategy',
    type: 'choice',
    options: () => optionsOf(strategies, 'balancer'),
    whenMissing: 'random',
    half: true,
  },
  {
    key: 'selector',
    label: 'menu.outbound',
    hint: 'balancer.selectorHint',
    type: 'choices',
    options: selectable,
    check: ({ selector }) => (selector?.length ? undefined : 'form.required'),
  },
  {
    key: 'fallbackTag',
    label: 'balancer.fallback',
    type: 'choice',
    options: lastResorts,
  },
]

/** A balancer that goes by the health of its outbounds needs the core to probe them. */
function observe(balancer: Item) {
  const { config, testUrl } = draft
  if (!config.observatory && !config.burstObservatory) {
    if (balancer.strategy?.type === 'leastLoad') config.burstObservatory = { pingConfig: { destination: testUrl } }
    else config.observatory = { probeURL: testUrl, probeInterval: '1m' }
  }
  const observatory = config.burstObservatory ?? config.observatory
  observatory.subjectSelector = [...new Set([...textsOf(observatory.subjectSelector), ...textsOf(balancer.selector)])]
}

export const balancers: EntryKind = {
  list: 'balancers',
  title: 'balancers',
  nth: 'balancer.nth',
  note: 'balancers.note',
  add: 'balancer.add',
  blank: () => ({}),
  sections: (balancer, old) => [sectionOf(balancer, [tagMember(old, itemsOf(draft.config, 'balancers')), ...members])],
  changed(balancer, old) {
    if (needsObservatory(balancer)) observe(balancer)
    if (!old?.tag) return
    for (const rule of itemsOf(draft.config, 'rules')) if (rule.balancerTag === old.tag) rule.balancerTag = balancer.tag
  },
}
