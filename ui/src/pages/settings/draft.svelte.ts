import { api } from '../../lib/api'
import { loadPresets } from '../../lib/presets'
import { oweRestart } from '../../lib/restart.svelte'
import { watchDraft } from '../../lib/unsaved.svelte'
import { faultOf } from '../../parts/form'
import type { Settings } from './fields/setting'
import { readSettings, saveSettings } from './store'
import { allSettings, tabOf } from './tabs'

/** What the operator typed and did not save yet; it outlives the page, so that nothing is lost by looking elsewhere. */
class Draft {
  saved = $state.raw<Settings>()
  values = $state<Settings>({})
  defaults = $state.raw<Record<string, string>>({})
  changed = $derived(allSettings.filter(({ key }) => this.saved && this.values[key] !== this.saved[key]))
  faulty = $derived(this.changed.filter((setting) => this.fault(setting.key)))

  /** Takes up what the panel has now, and keeps what was typed. */
  async load() {
    const typed = Object.fromEntries(this.changed.map(({ key }) => [key, this.values[key]]))
    this.saved = await readSettings()
    this.values = { ...this.saved, ...typed }
    if (!Object.keys(this.defaults).length) this.defaults = await api.post('setting/factoryDefaults')
  }

  fault(key: string) {
    const setting = allSettings.find((one) => one.key === key)!
    const changed = this.values[key] !== this.saved?.[key]
    return changed && (setting.when?.(this.values) ?? true) ? faultOf(setting, this.values) : undefined
  }

  undo = () => (this.values = { ...this.saved })

  async save() {
    // A fault is only left in a setting that a switch has hidden; that one keeps its saved value.
    const changed = this.changed.filter((setting) => !faultOf(setting, this.values))
    await saveSettings(Object.fromEntries(changed.map(({ key }) => [key, this.values[key]])))
    if (changed.some((setting) => setting.restart)) oweRestart(true)
    await loadPresets()
    this.saved = await readSettings()
    this.values = { ...this.saved }
  }
}

export const draft = new Draft()

watchDraft(() => draft.changed.map((setting) => tabOf(setting).page))
