// An IP limit blocks nobody unless fail2ban acts on it.
import { createSubscriber } from 'svelte/reactivity'
import { api } from './api'
import type { TextKey } from './i18n.svelte'

interface Fail2banStatus {
  enabled: boolean
  usable: boolean
}
let status = $state.raw<Fail2banStatus>()

// Asked anew whenever a form begins to show a limit, as the operator may have installed it meanwhile.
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
  if (status && !status.usable) return status.enabled ? 'client.addressesNoFail2ban' : 'client.addressesOff'
}
