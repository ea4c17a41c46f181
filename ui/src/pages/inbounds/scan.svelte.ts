// Whether a REALITY inbound can pose as a site, and which sites it could pose as.
import { api } from '../../lib/api'
import { Job } from '../../lib/job.svelte'

export interface Site {
  /** "example.com:443" */
  target: string
  host: string
  /** It lies in a private network, where the panel looks only when it is told to. */
  privateTarget: boolean
  feasible: boolean
  /** Milliseconds. */
  latencyMs: number
  certChainBytes: number
  /** Why it isn't feasible. */
  reason: string
}

/** "dest" is the older name of "target". */
export const targetKeyOf = (reality: any) => ('dest' in reality && !('target' in reality) ? 'dest' : 'target')

export const checkSite = (reality: any, allowPrivate: boolean) =>
  api.postForm<Site>('server/scanRealityTarget', {
    target: String(reality[targetKeyOf(reality)] ?? '').replace(/^\d+$/, 'localhost:$&'),
    sni: reality.serverNames?.[0] ?? '',
    xver: String(reality.xver ?? 0),
    allowPrivate: String(allowPrivate),
  })

/** A search that goes on while the form or the page is left. */
class Search extends Job {
  /** Names, addresses and networks; none for those that the panel proposes. */
  places = $state<string[]>([])
  found = $state.raw<Site[]>()

  start = () =>
    this.run(async () => {
      this.found = undefined
      this.found = (await api.postForm<Site[] | null>('server/scanRealityTargets', { targets: `${this.places}` })) ?? []
    })
}
export const search = new Search()
