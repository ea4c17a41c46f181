// What is wrong with a template, and where. The panel and the core have the last word: nothing here stops a save.
import { t, type TextKey } from '../../../lib/i18n.svelte'
import { measuring } from '../../../lib/outbounds'
import { wordsOf } from '../../../lib/parse'
import { same } from '../../../lib/records'
import { stepsOf } from '../../../lib/steps'
import { isObject } from '../../../lib/records'
import { dialersOf, itemsOf, lists, tagsOf, textsOf, valueAt } from './config'
import type { Config, Item, Path } from './config'

export interface Problem {
  path: Path
  message: string
  severity: 'error' | 'warning'
  /** The data file whose absence is the problem. */
  missingFile?: string
  /** Finds the same problem in what the panel or the core says about this place. */
  refusal?: RegExp
}

export const noConditions = [
  'type',
  'enabled',
  'comment',
  'ruleTag',
  'outboundTag',
  'balancerTag',
  'domainMatcher',
  'webhook',
]
export const conditionsOf = (rule: Item) => Object.entries(rule).filter(([name]) => !noConditions.includes(name))

export const needsObservatory = ({ strategy, fallbackTag }: Item) =>
  measuring.some((name) => name.toLowerCase() === String(strategy?.type).toLowerCase()) || Boolean(fallbackTag)

const isOn = (rule: Item) => rule.enabled !== false
const joinsEntries = (rule: Item) => textsOf(rule.domain).some((entry) => wordsOf(entry).length > 1)
const repeatsTag = (item: Item, index: number, items: Item[]) =>
  Boolean(item.tag) && items.findIndex(({ tag }) => tag === item.tag) < index

interface Check {
  list: keyof typeof lists
  text: TextKey
  fails: (item: Item, index: number, items: Item[]) => boolean
  /** How the panel or the core says it. The core doesn't say where. */
  refusal?: RegExp
}

/** `otherTargets` are the outbounds that the template doesn't list. */
function checksOf(config: Config, otherTargets: string[]): Check[] {
  const portals = Array.isArray(config.reverse?.portals) ? config.reverse.portals.filter(isObject) : []
  const outbounds = [...otherTargets, ...tagsOf([...itemsOf(config, 'outbounds'), ...portals])]
  outbounds.push(config.api?.tag, config.metrics?.tag)
  const balancers = tagsOf(itemsOf(config, 'balancers'))
  return [
    { list: 'outbounds', text: 'problem.sameTag', fails: repeatsTag, refusal: /existing tag found/ },
    { list: 'inbounds', text: 'problem.sameTag', fails: repeatsTag, refusal: /existing tag found/ },
    { list: 'balancers', text: 'problem.sameTag', fails: repeatsTag, refusal: /duplicate balancer/ },
    {
      list: 'balancers',
      text: 'problem.noObservatory',
      fails: (balancer) => needsObservatory(balancer) && !config.observatory && !config.burstObservatory,
      refusal: /not all dependencies are resolved/,
    },
    {
      list: 'rules',
      text: 'problem.noCondition',
      fails: (rule) => isOn(rule) && !conditionsOf(rule).length,
      refusal: /no effective fields/,
    },
    { list: 'rules', text: 'problem.joined', fails: joinsEntries },
    {
      list: 'outbounds',
      text: 'problem.noProxy',
      fails: (outbound) =>
        dialersOf(outbound).some(([holder, key]) => holder?.[key] && !outbounds.includes(holder[key])),
      refusal: /there is no outbound "/,
    },
    {
      list: 'rules',
      text: 'problem.noTarget',
      fails: (rule) => isOn(rule) && Boolean(rule.outboundTag) && !outbounds.includes(rule.outboundTag),
      refusal: /there is no outbound "/,
    },
    {
      list: 'rules',
      text: 'problem.noTarget',
      fails: (rule) => isOn(rule) && !rule.outboundTag && !balancers.includes(rule.balancerTag),
      refusal: /neither outboundTag nor balancerTag|balancer .* not found/,
    },
  ]
}

const failing = (config: Config, { list, fails }: Check): Path[] =>
  itemsOf(config, list).flatMap((item, index, items) => (fails(item, index, items) ? [[...lists[list], index]] : []))

export const findProblems = (config: Config, otherTargets: string[]): Problem[] =>
  checksOf(config, otherTargets).flatMap((check) =>
    failing(config, check).map((path) => ({
      path,
      message: t(check.text),
      severity: 'warning',
      refusal: check.refusal,
    })),
  )

/** Every text of the template, with its path. */
export function allTexts(value: unknown, path: Path = []): { text: string; path: Path }[] {
  if (typeof value === 'string') return [{ text: value, path }]
  if (Array.isArray(value)) return value.flatMap((item, index) => allTexts(item, [...path, index]))
  return isObject(value) ? Object.entries(value).flatMap(([name, member]) => allTexts(member, [...path, name])) : []
}

function byIndex(reason: string): Path | undefined {
  const [, place, index, member] =
    /\b(inbounds|outbounds|routing\.rules|routing\.balancers)\[(\d+)\](?:\.(\w+))?/.exec(reason) ?? []
  if (place) return [...place.split('.'), Number(index), ...(member ? [member] : [])]
}

function byCheck(config: Config, reason: string): Path | undefined {
  return checksOf(config, []).flatMap((check) => (check.refusal?.test(reason) ? failing(config, check) : []))[0]
}

/** A tag in quotes or behind the word "tag", or a value that is too peculiar to stand there by chance. */
function byValue(config: Config, reason: string): Path | undefined {
  const words = new Set(reason.split(/\s+/).map((word) => word.replace(/^["[(]+|["\]):,.]+$/g, '')))
  const named = ({ text, path }: { text: string; path: Path }) =>
    path.at(-1) === 'tag'
      ? reason.includes(`"${text}"`) || (words.has(text) && reason.includes(`tag ${text}`))
      : /[:./]/.test(text) && words.has(text)
  return allTexts(config).findLast(named)?.path
}

function bySection(reason: string): Path | undefined {
  const name = /(?:template|build) (routing|dns)\b/i.exec(reason)?.[1]
  if (name) return [name.toLowerCase()]
}

/** The last step may be a bare "EOF", so the cause begins with the step that names the value. */
function causeOf(reason: string, value: unknown) {
  const steps = stepsOf(reason)
  const naming = typeof value === 'string' ? steps.findLastIndex((step) => step.includes(value)) : -1
  return steps.slice(naming >= 0 ? naming : steps.findLastIndex((step) => step.trim().includes(' '))).join(': ')
}

/** A refusal of the panel or the core at the place that it is about; nothing where its words don't give that away. */
export function placeRefusal(config: Config, reason: string): Problem[] {
  const path = byIndex(reason) ?? byCheck(config, reason) ?? byValue(config, reason) ?? bySection(reason)
  return path ? [{ path, message: causeOf(reason, valueAt(config, path)), severity: 'error' }] : []
}

/** All problems, the refused one first. If that was found already, the plainer words stay. */
export function withRefusal(config: Config, found: Problem[], reason: string): Problem[] {
  const [refused] = placeRefusal(config, reason)
  if (!refused) return found
  const isSame = ({ path, refusal }: Problem) => same(path, refused.path) && refusal?.test(reason)
  const known = found.filter(isSame).map((problem): Problem => ({ ...problem, severity: 'error' }))
  return [...(known.length ? known : [refused]), ...found.filter((problem) => !isSame(problem))]
}
