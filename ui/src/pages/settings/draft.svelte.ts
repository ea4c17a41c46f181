import { api, ApiError, type Fault } from '../../lib/api'
import { saveEdit } from '../../lib/kept'
import { loadPresets } from '../../lib/presets'
import { oweRestart } from '../../lib/restart.svelte'
import { route } from '../../lib/router.svelte'
import { watchDraft } from '../../lib/unsaved.svelte'
import { blamed, faultOf, shown, wordsAt } from '../../parts/form'
import { LastRefusal } from '../../parts/lastRefusal.svelte'
import { agreedToOverwrite, differences } from '../../parts/overwrite'
import type { Setting, Settings } from './fields/setting'
import { agreedTo } from './questions'
import { readSettings, saveSettings, storedSettings } from './store'
import { allSettings, tabOf } from './tabs'

/** What the operator typed and did not save yet; it outlives the page, so that nothing is lost by looking elsewhere. */
class Draft {
  saved = $state.raw<Settings>()
  values = $state<Settings>({})
  defaults = $state.raw<Record<string, string>>({})
  changed = $derived(allSettings.filter(({ key }) => this.saved && this.values[key] !== this.saved[key]))
  faulty = $derived(allSettings.filter((setting) => this.fault(setting.key)))
  /** The keys of what was saved last. */
  latest = $state.raw<string[]>([])
  #last = new LastRefusal(() => JSON.stringify(this.values))
  /** The setting that the last refusal is about, if it is one of those that are shown. */
  refused = $derived(this.#last.refusal && blamed(shown(allSettings, this.values), this.#last.refusal))
  /** Why the last save failed; it holds until something is changed. */
  refusal = $derived(
    this.refused ? wordsAt(this.refused, this.values, this.#last.refusal!) : this.#last.refusal?.reason,
  )

  /** Takes up what the panel has now, and keeps what was typed since the values were `known`. */
  #take(saved: Settings, known: Settings = {}) {
    const typed = Object.entries(this.values).filter(([key, value]) => !Object.is(value, known[key]))
    this.saved = saved
    this.values = { ...saved, ...Object.fromEntries(typed) }
  }

  async load() {
    this.#take(await readSettings(), this.saved)
    if (!Object.keys(this.defaults).length) this.defaults = await api.post('setting/factoryDefaults')
  }

  fault(key: string) {
    const setting = allSettings.find((one) => one.key === key)!
    const changed = this.changed.some((one) => one === setting || one.key === setting.under)
    return changed && (setting.when?.(this.values) ?? true) ? faultOf(setting, this.values) : undefined
  }

  /** What is wrong with the saved value, while that stands there. */
  stored(setting: Setting) {
    const fault = this.saved?.faults.find(({ field }: Fault) => field === setting.key)
    if (!fault || this.changed.includes(setting) || !(setting.when?.(this.saved!) ?? true)) return undefined
    return faultOf(setting, this.saved!) ?? wordsAt(setting, this.saved!, { reason: fault.message, fault })
  }

  undo = () => (this.values = { ...this.saved })

  /** Only what was changed here is sent. Returns undefined if the operator would rather not overwrite what others saved. */
  #send = (changed: Setting[], sent: Settings) => {
    const pick = (settings: Settings): Settings => Object.fromEntries(changed.map(({ key }) => [key, settings[key]]))
    const fields = changed.map((setting) => ({ ...setting, when: undefined })) // that may look at other settings
    const sectionsOf = (values: Settings) => [{ values, fields }]
    const { path } = route()
    return saveEdit({
      edited: pick(sent),
      start: pick(this.saved!),
      look: async () => {
        const { record, state } = await storedSettings()
        return { record: pick(record), state }
      },
      // Who has gone to another page isn't asked there: it waits in the draft.
      mayOverwrite: async (_, [mine, before, now]) =>
        route().path === path && agreedToOverwrite(differences(sectionsOf(mine), sectionsOf(now), sectionsOf(before))),
      save: (changes, _, state) => saveSettings(changes, state).then(() => changes),
    })
  }

  /** Answers false if the operator thought better of it. */
  async save() {
    const sent = { ...this.values }
    // A fault is only left in a setting that a switch has hidden; that one keeps its saved value.
    const changed = this.changed.filter((setting) => !faultOf(setting, sent))
    this.#last.forget()
    if (!(await agreedTo(Object.fromEntries(changed.map(({ key }) => [key, sent[key]]))))) return false
    let changes: Settings | undefined
    try {
      changes = await this.#send(changed, sent)
    } catch (error) {
      if (!(error instanceof ApiError)) throw error
      this.#last.note(error)
      return true
    }
    if (!changes) return false
    if (changed.some((setting) => setting.restart)) oweRestart(true)
    await loadPresets() // if it fails, nobody is told that the save has
    this.#take(await readSettings(), sent)
    this.latest = Object.keys(changes)
    return true
  }
}

export const draft = new Draft()

watchDraft(() => draft.changed.map((setting) => tabOf(setting).page))
