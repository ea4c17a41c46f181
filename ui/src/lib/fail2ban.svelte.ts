// An IP limit blocks nobody while the operator's environment turns it off.
import { createSubscriber } from 'svelte/reactivity'
import { api } from './api'
import type { TextKey } from './i18n.svelte'

interface Fail2banStatus {
  enabled: boolean
}
let status = $state.raw<Fail2banStatus>()

// Asked anew whenever a form begins to show a limit, as the panel may have been restarted meanwhile.
const watch = createSubscriber(() => {
  api.get<Fail2banStatus>('server/fail2banStatus').then(
    (answer) => (status = answer),
    () => {},
  )
})

/** The `warn` of a field that holds an IP limit. */
export function ipLimitWarning(limit: number): TextKey | undefined {
  if (!(limit > 0)) return
  watch()
  if (status && !status.enabled) return 'client.addressesOff'
}
