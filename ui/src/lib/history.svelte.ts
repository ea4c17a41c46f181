import { api } from './api'
import { duration } from './format.svelte'

export const pointsShown = 60

/** Seconds from one point to the next, for each span that charts offer. The first is the pace of the figures. */
export const buckets = {
  machine: [2, 60, 360, 1440, 10_080],
  node: [30, 60, 360, 1440, 10_080],
  core: [2, 60, 360, 1440],
}
export const spansOf = (figures: keyof typeof buckets) =>
  buckets[figures].map((bucket) => ({ value: `${bucket}`, label: duration(bucket * pointsShown) }))

/** The values of all metrics by the second, oldest first. */
type Points<Metric extends string> = Map<number, Partial<Record<Metric, number>>>

/** Series that the panel remembers, with `bucket` seconds from one point to the next. It is asked again each minute. */
export class History<Metric extends string> {
  protected points = $state.raw<Points<Metric>>(new Map())
  #path: string
  #metrics: Metric[]

  constructor(path: string, metrics: Metric[], bucket: () => number) {
    this.#path = path
    this.#metrics = metrics
    $effect(() => this.#show(bucket()))
  }

  async #load(bucket: number) {
    const points: Points<Metric> = new Map()
    await Promise.all(
      this.#metrics.map(async (metric) => {
        for (const { t, v } of await api.get<{ t: number; v: number }[]>(`${this.#path}/${metric}/${bucket}`))
          points.set(t, { ...points.get(t), [metric]: v } as Partial<Record<Metric, number>>)
      }),
    )
    return new Map([...points].sort(([a], [b]) => a - b))
  }

  #show(bucket: number) {
    let wanted = true
    const load = () => this.#load(bucket).then((points) => wanted && (this.points = points))
    void load()
    // A panel that has fallen silent is told once, by the frame.
    const timer = setInterval(() => document.hidden || load().catch(() => {}), 60_000)
    return () => ((wanted = false), clearInterval(timer))
  }

  /** Undefined as long as none is known. The metrics are asked for one by one; what a point lacks stays as it was. */
  of(metric: Metric) {
    let last: number | undefined
    return [...this.points.values()].map((values) => (last = values[metric] ?? last))
  }

  get times() {
    return [...this.points.keys()]
  }
}
