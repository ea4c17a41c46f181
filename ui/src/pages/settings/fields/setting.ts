import { languageName, languages, t, type TextKey } from '../../../lib/i18n.svelte'
import type { Field, Option } from '../../../parts/form'

/** All members by their name, as the panel sends them; a secret to be cleared is null. */
export type Settings = Record<string, any>

export type Setting = Field<Settings> & {
  /** Counts only after a restart of the panel. */
  restart?: boolean
  /** Why it can't be changed here, if it can't. */
  fixed?: (values: Settings) => TextKey | undefined
  /** The setting that it belongs to. Who changes that hears of a fault here, too. */
  under?: string
}

export interface Section {
  title: TextKey
  settings: Setting[]
  /** Folded away until somebody asks for them. */
  rare: Setting[]
  /** What can be tried with the saved values. */
  test?: 'telegram' | 'discord' | 'mail' | 'ldap'
}

type Without<T, Keys extends PropertyKey> = T extends unknown ? Omit<T, Keys> : never
type NameIn<Text> = Text extends `set.${infer Name}` ? Name : never

/** The texts of a setting are named after it: "set.webPort", "set.webPort.hint". */
export type Key = NameIn<TextKey>
export type Plain = Without<Setting, 'key' | 'label' | 'hint'> & { key: Key }

const named = (setting: Plain): Setting =>
  ({ ...setting, label: `set.${setting.key}`, hint: `set.${setting.key}.hint` }) as Setting

export const section = (title: TextKey, settings: Plain[], more: Pick<Section, 'test'> & { rare?: Plain[] } = {}) =>
  ({ title, ...more, settings: settings.map(named), rare: (more.rare ?? []).map(named) }) as Section

/** Settings that count only after a restart. */
export const atRestart = (settings: Plain[]): Plain[] => settings.map((setting) => ({ ...setting, restart: true }))

/** Settings that make sense only while a switch is on. */
export const under = (key: string, settings: Plain[]): Plain[] =>
  settings.map((setting) => ({
    under: key,
    ...setting,
    when: (values: Settings) => values[key] && (setting.when?.(values) ?? true),
  }))

export const words = (values: string[]) => values.map((value) => ({ value, label: value || '–' }))

export const texts = (named: [string, TextKey][]) => (): Option[] =>
  named.map(([value, key]) => ({ value, label: t(key) }))

export const allLanguages = (): Option[] => languages.map((value) => ({ value, label: languageName(value) }))
