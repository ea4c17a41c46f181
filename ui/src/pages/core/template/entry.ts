import type { TextKey } from '../../../lib/i18n.svelte'
import type { Section } from '../../../parts/form'
import type { Item, lists } from './config'

/** What `Entries` must know of a list of the template. */
export interface EntryKind {
  list: keyof typeof lists
  title: TextKey
  /** Names one entry by its `number`. */
  nth: TextKey
  note: TextKey
  add: TextKey
  /** The order means something. */
  ordered?: boolean
  blank: () => Item
  /** The dialog's fields for `item`, which takes the place of `old`. */
  sections: (item: Item, old?: Item) => Section[]
  /** The panel writes this entry itself at each save. */
  kept?: (item: Item) => boolean
  /** For entries with a short form: the long one for the dialog, and back. */
  open?: (stored: any) => Item
  close?: (item: Item) => unknown
  /** Brings the rest of the template in step. */
  changed?: (item: Item, old?: Item) => void
}
