import { api, ApiError, Unanswered } from '../../../lib/api'
import { t } from '../../../lib/i18n.svelte'
import { isOvertaken, untilKept } from '../../../lib/kept'
import { live } from '../../../lib/live.svelte'
import { mergedDeep } from '../../../lib/merge'
import { same, type Clash } from '../../../lib/records'
import { watchDraft } from '../../../lib/unsaved.svelte'
import { itemsOf, misshapen, needsRestart, pretty, tagsOf, type Config, type Item } from './config'
import { findProblems, withRefusal, type Problem } from './problems'
import { tokensOf, TokenVerdicts } from './tokens.svelte'

/** The template as the panel has it, and the tags that it may name. */
interface Stored {
  xraySetting: Config
  outboundTestUrl: string
  inboundTags: string[] | null
  clientReverseTags: string[] | null
  subscriptionOutboundTags?: string[]
  /** What the subscriptions of outbounds have brought. */
  subscriptionOutbounds?: Item[]
  /** The data files that the panel can download. */
  geodataSources: { file: string }[]
}

interface Refusal {
  reason: string
  /** The template that it is about. */
  written: string
  /** The template that it replaced, when the panel took it and only the core didn't. */
  replaced?: Config
}

type MayOverwrite = (clashes: Clash[], sides: [Config, Config, Config]) => Promise<boolean>

async function look() {
  const { record, state } = await api.postStored<string>('xray/')
  return { record: JSON.parse(record) as Stored, state }
}
const readStored = async () => (await look()).record
const settingsOf = ({ xraySetting, outboundTestUrl }: Stored) => ({ xraySetting, outboundTestUrl })
const sameSettings = (a: Stored, b: Stored) => same(settingsOf(a), settingsOf(b))

/**
 * The template while the operator works on it: forms change `config`, the editor changes `text`, and each shows what
 * the other did. It outlives the pages, so that nothing is lost by looking elsewhere.
 */
class Draft {
  stored = $state.raw<Stored>()
  config = $state<Config>({})
  testUrl = $state('')
  busy = $state(false)
  /** A dialog knows an entry by its place, so others' changes have to wait until the next save. */
  hasOpenEntry = false
  verdicts = new TokenVerdicts()

  #written = $derived(pretty(this.config))
  /** The editor's text in the operator's own layout, and what it means unless it is no JSON. */
  #typed = $state.raw<{ text: string; written?: string }>()
  #refusal = $state.raw<Refusal>()

  /** New tags of outbounds by the saved ones: what the panel itself sends through them follows. */
  #renamed: Record<string, string> = {}
  noteRenamed(from: string, to: string) {
    const saved = Object.keys(this.#renamed).find((tag) => this.#renamed[tag] === from) ?? from
    this.#renamed[saved] = to
  }

  unreadable = $derived(this.#typed !== undefined && this.#typed.written === undefined)
  #misshapen = $derived(misshapen(this.config))
  fitsForms = $derived(!this.unreadable && !this.#misshapen)

  changed = $derived(
    this.stored !== undefined &&
      (this.unreadable || !same(this.config, this.stored.xraySetting) || this.testUrl !== this.stored.outboundTestUrl),
  )
  /** The pages that show what was changed. */
  changedOn = $derived.by(() => {
    if (!this.changed) return []
    if (!this.fitsForms) return ['xray']
    const { xraySetting, outboundTestUrl } = this.stored!
    const pages = Object.keys({ ...xraySetting, ...this.config })
      .filter((section) => !same(this.config[section], xraySetting[section]))
      .map((section) => ({ outbounds: 'outbound', routing: 'routing' })[section] ?? 'xray')
    return this.testUrl === outboundTestUrl ? pages : [...pages, 'outbound']
  })
  testUrlFits = $derived(/^(https?:\/\/\S+)?$/i.test(this.testUrl.trim()))
  ready = $derived(this.changed && !this.busy && !this.unreadable && this.testUrlFits)
  restarts = $derived(
    this.fitsForms &&
      needsRestart(this.stored?.xraySetting ?? {}, this.config, Boolean(this.stored?.clientReverseTags?.length)),
  )

  #otherTargets = $derived([
    ...(this.stored?.subscriptionOutboundTags ?? []),
    ...(this.stored?.clientReverseTags ?? []),
  ])
  outboundTags = $derived([...new Set([...tagsOf(itemsOf(this.config, 'outbounds')), ...this.#otherTargets])])
  /** Outbounds that are not in the template, but that its rules may name. */
  subscribed = $derived(this.stored?.subscriptionOutbounds ?? [])
  inboundTags = $derived([
    ...new Set([...(this.stored?.inboundTags ?? []), ...tagsOf(itemsOf(this.config, 'inbounds'))]),
  ])
  tokens = $derived(tokensOf(this.config))

  /** Why the last save failed, until the template is another. */
  refusal = $derived(!this.unreadable && this.#refusal?.written === this.#written ? this.#refusal : undefined)
  /** What the core says about the saved template is as good as a refusal, and outlives a reload. */
  #complaint = $derived(this.refusal?.reason ?? (this.changed ? '' : live.status?.xray.errorMsg))

  problems = $derived.by((): Problem[] => {
    if (this.unreadable) return []
    if (this.#misshapen) return [{ path: this.#misshapen, message: t('problem.shape'), severity: 'error' }]
    const found = [...findProblems(this.config, this.#otherTargets), ...this.verdicts.problems(this.tokens)]
    return withRefusal(this.config, found, this.#complaint ?? '')
  })

  get text() {
    const holds = this.unreadable || this.#typed?.written === this.#written
    return holds ? this.#typed!.text : this.#written
  }
  set text(text: string) {
    try {
      this.config = JSON.parse(text)
      this.#typed = { text, written: this.#written }
    } catch {
      this.#typed = { text }
    }
  }

  /** Takes up what the panel has now, and keeps what was typed. */
  async load() {
    const known = this.stored
    const stored = await readStored()
    if (this.stored !== known) return // a save or a later look was faster
    if (!this.changed && !this.hasOpenEntry) return this.#take(stored)
    const { xraySetting, outboundTestUrl } = this.stored!
    this.stored = { ...stored, xraySetting, outboundTestUrl }
  }

  #take(stored: Stored) {
    this.stored = stored
    this.#renamed = {}
    this.testUrl = stored.outboundTestUrl
    if (this.unreadable || !same(this.config, stored.xraySetting)) this.text = pretty(stored.xraySetting)
  }

  /** Back to what is saved; from there, if the core refused that, to what was saved before. */
  undo = () => {
    const replaced = this.#refusal?.replaced
    if (!replaced) this.#refusal = undefined
    if (replaced && !this.changed) this.text = pretty(replaced)
    else this.#take(this.stored!)
  }
  format = () => (this.#typed = undefined)
  toDefault = async () => (this.text = pretty(await api.get('xray/getDefaultJsonConfig')))

  /** `mayOverwrite` asks when others have changed the same; see `agreedToReplace`. */
  save = async (mayOverwrite: MayOverwrite) => {
    if (!this.ready) return
    this.busy = true
    try {
      await untilKept(async () => {
        const { record: now, state } = await look()
        if (await this.#follow(now, mayOverwrite)) await this.#send(now, state)
      })
    } finally {
      this.busy = false
    }
  }

  /**
   * Another browser may have saved, and the panel itself follows the tags of inbounds: what they changed is added to the
   * draft. False if the operator would rather look before he overwrites some of it.
   */
  async #follow(now: Stored, mayOverwrite: MayOverwrite) {
    if (sameSettings(now, this.stored!)) return true
    const edited = { xraySetting: $state.snapshot(this.config), outboundTestUrl: this.testUrl }
    const start = settingsOf(this.stored!)
    const { values, clashes } = mergedDeep(edited, start, settingsOf(now))
    const inTemplate = clashes.map((clash) => ({ ...clash, place: clash.place.replace('xraySetting.', '') }))
    const sides = [edited, start, now].map(({ xraySetting }) => xraySetting) as [Config, Config, Config]
    if (clashes.length && !(await mayOverwrite(inTemplate, sides))) return false
    this.stored = now
    this.testUrl = values.outboundTestUrl
    this.text = pretty(values.xraySetting)
    return true
  }

  async #send(before: Stored, state?: string) {
    const { text, testUrl } = this
    const written = this.#written
    const renamedOutbounds = JSON.stringify(this.#renamed)
    const failure = await api
      .postForm('xray/update', { xraySetting: text, outboundTestUrl: testUrl, renamedOutbounds }, { state })
      .then(
        () => undefined,
        (error: ApiError) => error,
      )
    if (isOvertaken(failure)) throw failure
    const after = await readStored()
    const stored = !failure || !sameSettings(after, before)
    const reason = stored && failure instanceof Unanswered ? undefined : failure?.reason // only the answer was lost
    const untouched = this.text === text && this.testUrl === testUrl
    if (stored && untouched) this.#take(after)
    else if (stored) {
      this.stored = after
      this.#renamed = {}
    }
    const replaced = stored ? before.xraySetting : undefined
    this.#refusal = reason ? { reason, replaced, written: untouched ? this.#written : written } : undefined
  }
}

export const draft = new Draft()

watchDraft(() => draft.changedOn)
