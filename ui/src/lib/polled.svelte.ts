const pause = 2000

/**
 * What the panel doesn't tell by itself, asked for again and again while the component that made this is seen, and at
 * once when a state changes that `load` reads.
 */
export class Polled<Value> {
  value = $state.raw<Value>()
  repeats = $state(true)
  #load: () => Promise<Value>
  #latest = 0
  #waiting = false

  constructor(load: () => Promise<Value>) {
    this.#load = load
    $effect(() => {
      void this.reload()
      const timer = setInterval(() => this.#repeat(), pause)
      return () => clearInterval(timer)
    })
  }

  #repeat() {
    // A panel that has fallen silent is told once, by the frame.
    if (this.repeats && !this.#waiting && !document.hidden) this.reload().catch(() => {})
  }

  async reload() {
    const turn = ++this.#latest
    this.#waiting = true
    const value = await this.#load().finally(() => (this.#waiting = false))
    if (turn === this.#latest) this.value = value
  }
}
