import { isPortList } from '../../../lib/addresses'
import { t, type TextKey } from '../../../lib/i18n.svelte'
import { inboundsByTag } from '../../../lib/inbounds'
import { optionsOf } from '../../../parts/form'
import { itemsOf, setAt, tagsOf, textsOf, type Item } from '../template/config'
import { draft } from '../template/draft.svelte'
import type { EntryKind } from '../template/entry'
import { addressesMember, domainsMember, sectionOf, type Member } from '../template/members'
import { conditionsOf } from '../template/problems'

export const sniffed = ['http', 'tls', 'quic', 'bittorrent']

const ports = (key: string, label: TextKey): Member => ({
  key,
  label,
  type: 'code',
  example: '53,443,1000-2000',
  half: true,
  check: (rule) => (isPortList(String(rule[key] ?? '')) ? undefined : 'rule.portsFault'),
})

const whereTo: Member[] = [
  {
    ...domainsMember('domain', 'rule.domains'),
    check: (rule) => (conditionsOf(rule).length ? undefined : 'problem.noCondition'),
  },
  addressesMember('ip', 'rule.ips'),
  ports('port', 'inbound.port'),
  {
    key: 'network',
    label: 'rule.network',
    type: 'choice',
    options: optionsOf(['', 'tcp', 'udp', 'tcp,udp']),
    half: true,
  },
  { key: 'protocol', label: 'inbound.protocol', type: 'choices', options: optionsOf(sniffed) },
]
/** The inbounds that a rule may name. Those of the template have no name but their tag. */
export async function inboundOptions() {
  const tags = draft.inboundTags
  const named = await inboundsByTag()
  return tags.map((tag) => named.find(({ value }) => value === tag) ?? { value: tag, label: tag })
}
const whereFrom: Member[] = [
  { key: 'inboundTag', label: 'menu.inbounds', type: 'choices', options: inboundOptions },
  { key: 'user', label: 'menu.clients', type: 'list' },
  addressesMember('sourceIP', 'rule.sourceIps'),
  ports('sourcePort', 'rule.sourcePort'),
]

export function conditionName(key: string) {
  const label = [...whereTo, ...whereFrom].find((member) => member.key === key)?.label
  return label ? t(label) : key
}

const withOwn = (tags: string[], own?: string) => (own && !tags.includes(own) ? [...tags, own] : tags)

const targetKeys = ['outboundTag', 'balancerTag']

/** One choice for the two members that name an outbound or a balancer. */
const target = ({ outboundTag, balancerTag }: Item): Member => ({
  key: 'target',
  label: 'rule.target',
  type: 'choice',
  half: true,
  options: [
    ...withOwn(draft.outboundTags, outboundTag).map((tag) => ({ value: `outboundTag ${tag}`, label: tag })),
    ...withOwn(tagsOf(itemsOf(draft.config, 'balancers')), balancerTag).map((tag) => ({
      value: `balancerTag ${tag}`,
      label: t('balancer.named', { tag }),
    })),
  ],
  via: {
    get: (rule) => targetKeys.flatMap((key) => (rule[key] ? `${key} ${rule[key]}` : []))[0],
    set(rule, value: string) {
      for (const key of targetKeys) setAt(rule, [key], value.startsWith(key) ? value.slice(key.length + 1) : undefined)
    },
  },
  check: () => (outboundTag || balancerTag ? undefined : 'form.required'),
})

const isApiRule = (rule: Item) => rule.outboundTag === 'api' && textsOf(rule.inboundTag).includes('api')

export const rules: EntryKind = {
  list: 'rules',
  title: 'rules',
  nth: 'rule.nth',
  note: 'rules.note',
  add: 'rule.add',
  ordered: true,
  blank: () => ({ type: 'field', outboundTag: draft.outboundTags[0] }),
  kept: (rule) => rule === itemsOf(draft.config, 'rules').find(isApiRule) || rule.ruleTag === 'tolvi-dns-allow',
  sections: (rule) => [
    sectionOf(rule, [target(rule), { key: 'comment', label: 'client.comment', type: 'text', half: true }, ...whereTo]),
    sectionOf(rule, whereFrom, 'rule.from'),
  ],
}

/** How the core compares domains with addresses, for all rules. */
export const strategy: Member = {
  key: 'routing.domainStrategy',
  label: 'routing.domains',
  hint: 'routing.domainsHint',
  type: 'choice',
  options: optionsOf(['AsIs', 'IPIfNonMatch', 'IPOnDemand']),
  whenMissing: 'AsIs',
}
