/**
 * The text of a field whose value is no text. It stays as it was typed ("0.0" is nothing yet, but on its way to "0.05")
 * until the value changes from elsewhere.
 *
 *   const typed = new Typed(() => String(value), (text) => (value = Number(text)))
 *   <input bind:value={typed.text} />
 */
export class Typed {
  #last = $state.raw<{ text: string; written: string }>()
  #written: () => string
  #take: (text: string) => void

  constructor(written: () => string, take: (text: string) => void) {
    this.#written = written
    this.#take = take
  }

  get text() {
    const written = this.#written()
    return this.#last?.written === written ? this.#last.text : written
  }
  set text(text: string) {
    this.#take(text)
    this.#last = { text, written: this.#written() }
  }

  /** Shows how the text was understood. */
  tidy = () => (this.#last = undefined)
}
