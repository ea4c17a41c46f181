import type { Refusal } from '../lib/api'

/**
 * Why the panel refused the last try to save. It holds until something is changed.
 *
 *   const last = new LastRefusal(() => JSON.stringify(values))
 *   await save(values).catch((error) => last.note(error))
 *   {#if last.refusal}{last.refusal.reason}{/if}
 */
export class LastRefusal {
  #last = $state.raw<{ refusal: Refusal; about: string }>()
  #written: () => string

  /** `written` gives what is to be saved, as a text. */
  constructor(written: () => string) {
    this.#written = written
  }

  get refusal() {
    const last = this.#last
    return last && last.about === this.#written() ? last.refusal : undefined
  }
  note = (refusal: Refusal) => (this.#last = { refusal, about: this.#written() })
  forget = () => (this.#last = undefined)
}
