import { api } from './api'
import { t } from './i18n.svelte'
import { live } from './live.svelte'
import { base } from './panel'
import { route } from './router.svelte'
import { toast } from './toast.svelte'

const PAUSE = 500
const TELL_AFTER = 12_000
/** So long the old address alone is tried: behind a proxy it stays right whatever the panel's own port is. */
const OLD_ONLY = 4000

/** While `address` is set the frame shows that the panel restarts. */
export const restart = $state({ address: '', late: false })

/** Kept over a reload of the page; only saving and restarting change it. */
let owed = $state(sessionStorage.getItem('restartOwed') === '1')
export const restartOwed = () => owed
export function oweRestart(value: boolean) {
  owed = value
  sessionStorage.setItem('restartOwed', value ? '1' : '')
}

interface Place {
  webPort: number
  webDomain: string
  webBasePath: string
  webCertFile: string
  webKeyFile: string
}

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const answers = (address: string) =>
  fetch(`${address}csrf-token`, { cache: 'no-store' }).then(
    (response) => response.ok,
    () => false,
  )

/** The security policy lets a page reach another port by websocket only. */
const greets = (address: string) =>
  new Promise<boolean>((resolve) => {
    try {
      const socket = new WebSocket(`${address.replace('http', 'ws')}ws`)
      socket.onopen = () => (socket.close(), resolve(true))
      socket.onerror = () => resolve(false)
    } catch {
      resolve(false)
    }
  })

/** Where the panel listens by its own settings, seen from this browser. */
function ownAddress({ webPort, webDomain, webCertFile, webKeyFile }: Place, path: string) {
  const scheme = webCertFile || webKeyFile ? 'https' : 'http'
  return new URL(path, `${scheme}://${webDomain || location.hostname}:${webPort}`).href
}

/** The panel stops about three seconds after its promise; the live connection tells when. */
async function stopped() {
  for (let waited = 0; live.connected && waited < TELL_AFTER; waited += PAUSE) await sleep(PAUSE)
}

/** Restarts the panel and opens it again as soon as it answers, at its new address if that changed. */
export async function restartPanel() {
  const place = await api.post<Place>('setting/all')
  await api.post('setting/restartPanel')
  const path = `/${place.webBasePath}/`.replace(/\/+/g, '/')
  const here = new URL(path, location.origin).href
  const own = ownAddress(place, path)
  const from = Date.now()
  restart.address = here
  await stopped()
  const down = Date.now()
  while (!(await answers(here))) {
    const waited = Date.now() - down
    if (waited > OLD_ONLY && own !== here) {
      restart.address = own
      if (await greets(own)) break
      // Another path hides our login, and then no greeting tells whether the panel is there.
      if (waited > TELL_AFTER && path !== base) break
    }
    restart.late = Date.now() - from > TELL_AFTER
    await sleep(PAUSE)
  }
  oweRestart(false)
  if (restart.address === location.origin + base) {
    restart.address = ''
    restart.late = false
    toast(t('restart.done'))
  } else location.assign(`${restart.address}panel/${route().path}`)
}
