import { SvelteMap } from 'svelte/reactivity'
import { api } from '../../../lib/api'
import type { TextKey } from '../../../lib/i18n.svelte'
import { Job } from '../../../lib/job.svelte'
import { same } from '../../../lib/records'
import { dialersOf, itemsOf, type Item } from '../template/config'
import { draft } from '../template/draft.svelte'

export interface Outcome {
  success: boolean
  /** Milliseconds. */
  delay: number
  error?: string
  /** What the test must wait for, if anything; see `waits`. */
  needs?: string
  /** How the internet sees what leaves through the outbound. */
  egress?: { ipv4?: string; ipv6?: string; country?: string; warp?: string }
}

/**
 * Why an outbound wasn't tested: it isn't saved, or the test would cut others who use its key. What has no words here
 * is told in the panel's own.
 */
export const waits: Record<string, TextKey> = { save: 'outbound.needsSave', consent: 'outbound.needsConsent' }

/** The panel tests so many at the same time. More in one call would only show their results later. */
const atOnce = 16

/** Told to each outbound while somebody else tests. */
const busy = 'Another outbound test is already running, please wait'
const pause = 2000

const withoutServer = ['freedom', 'blackhole', 'dns', 'loopback']
export const isTestable = ({ tag, protocol }: Item) =>
  Boolean(tag) && tag !== 'blocked' && !withoutServer.includes(String(protocol).toLowerCase())

/** The outbounds through which the tested ones dial, directly or through others. */
function neededBy(tested: Item[], all: Item[]) {
  const needed = [...tested]
  for (const outbound of needed) {
    const tags = dialersOf(outbound).map(([holder, key]) => holder?.[key])
    needed.push(...all.filter((one) => tags.includes(one.tag) && !needed.includes(one)))
  }
  return needed.slice(tested.length)
}

/** Tests of outbounds. They go on when the page is left, and an outcome stays until its outbound is changed. */
class Trials {
  /** "http" fetches a page and asks for the exit address, "real" counts the first connection too, "tcp" only connects. */
  mode = $state('http')
  job = new Job()
  #queue = $state.raw<Item[]>([])
  #outcomes = new SvelteMap<string, { tested: Item; outcome: Outcome }>()
  #waiting = $derived(new Set(this.#queue.map(({ tag }) => tag)))
  /** The outbounds that the operator lets be tested although that may cut others. */
  #agreed = new Set<string>()

  /** How many outbounds still wait for their test. */
  left = $derived(this.#queue.length)
  isWaiting = ({ tag }: Item) => this.#waiting.has(tag)

  outcomeOf(outbound: Item) {
    const found = this.#outcomes.get(outbound.tag)
    return found && same(found.tested, outbound) ? found.outcome : undefined
  }

  async run(outbounds: Item[]) {
    const more = outbounds.filter((one) => isTestable(one) && !this.isWaiting(one))
    this.#queue = [...this.#queue, ...$state.snapshot(more)]
    if (!this.job.running && !(await this.job.run(() => this.#work()))) this.stop()
  }
  runAnyway(outbound: Item) {
    this.#agreed.add(outbound.tag)
    return this.run([outbound])
  }
  stop = () => {
    this.#queue = []
    this.#agreed.clear()
  }

  async #work() {
    while (this.#queue.length) {
      const mayInterrupt = this.#agreed.has(this.#queue[0]!.tag)
      const tested = this.#queue.filter(({ tag }) => this.#agreed.has(tag) === mayInterrupt).slice(0, atOnce)
      const all = $state.snapshot([...itemsOf(draft.config, 'outbounds'), ...draft.subscribed]) as Item[]
      const outcomes = await api.postForm<Outcome[]>('xray/testOutbounds', {
        outbounds: JSON.stringify(tested),
        allOutbounds: JSON.stringify(neededBy(tested, all)),
        mode: this.mode,
        mayInterrupt: `${mayInterrupt}`,
      })
      if (outcomes.some(({ error }) => error === busy)) {
        await new Promise((resolve) => setTimeout(resolve, pause))
        continue
      }
      tested.forEach((one, index) => this.#outcomes.set(one.tag, { tested: one, outcome: outcomes[index]! }))
      tested.forEach(({ tag }) => this.#agreed.delete(tag))
      this.#queue = this.#queue.filter((one) => !tested.includes(one))
    }
  }
}

export const trials = new Trials()
