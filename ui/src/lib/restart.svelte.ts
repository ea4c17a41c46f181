import { api, openSocket } from './api'
import { t } from './i18n.svelte'
import { live } from './live.svelte'
import { base } from './panel'
import { route } from './router.svelte'
import { toast } from './toast.svelte'

const PAUSE = 500
/** The panel stops three seconds after it promised to. */
const NOTICE = 3500
const TELL_AFTER = 12_000
/** After this a panel with another port is opened unseen. */
const LEAP_AFTER = 8000
/** So long the old address alone is tried: behind a proxy it stays right whatever the panel's own port is. */
const OLD_ONLY = 4000

/** While `address` is set the frame shows that the panel restarts, or that its new name is `astray`. */
export const restart = $state({ address: '', late: false, astray: false })

/** Kept over a reload of the page; only saving and restarting change it, also a restart from elsewhere. */
let owed = $state(sessionStorage.getItem('restartOwed') === '1')
export const restartOwed = () => owed
export function oweRestart(value: boolean) {
  owed = value
  sessionStorage.setItem('restartOwed', value ? '1' : '')
}

live.onRestart = () => oweRestart(false)

export interface Place {
  webPort: number
  webDomain: string
  webBasePath: string
  webCertFile: string
  webKeyFile: string
}

interface Outlook {
  /** The new name doesn't lead here as far as anybody knows, and the panel will take it back. */
  astray?: boolean
  /** The panel comes back with another key for its login cookies. */
  endsLogin?: boolean
}

export const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const answers = (address: string) =>
  fetch(`${address}csrf-token`, { cache: 'no-store' }).then(
    (response) => response.ok,
    () => false,
  )

export const panelAnswers = () => answers(base)

/** The security policy lets a page reach another port by websocket only. */
const greets = (address: string) =>
  new Promise<boolean>((resolve) => {
    try {
      const socket = openSocket(address)
      socket.onopen = () => (socket.close(), resolve(true))
      socket.onerror = () => resolve(false)
    } catch {
      resolve(false)
    }
  })

/** The base path as the panel spells it in addresses. */
const escaped = (path: string) =>
  path
    .replace(/[^!-~]|["#;<>?^`{|}]/gu, encodeURIComponent)
    .replace(/^\/?/, '/')
    .replace(/\/?$/, '/')

/** Whether the name is this server's, as far as the DNS tells. */
export const leadsHere = (name: string) => api.get<boolean>(`setting/leadsHere/${name}`).catch(() => false)

export const isInAddress = (name: string) => name.toLowerCase() === location.hostname.toLowerCase()

/** Where the panel listens by its own settings, seen from this browser. */
function ownAddress({ webPort, webDomain, webCertFile, webKeyFile }: Place, path: string) {
  const scheme = webCertFile || webKeyFile ? 'https' : 'http'
  return new URL(path, `${scheme}://${webDomain || location.hostname}:${webPort}`)
}

/** The live connection tells when the panel stops; without one only the clock does. */
async function stopped() {
  const told = live.connected
  const goesOn = (waited: number) => (told ? live.connected && waited < TELL_AFTER : waited < NOTICE)
  for (let waited = 0; goesOn(waited); waited += PAUSE) await sleep(PAUSE)
}

/** The address under which the panel is back. */
async function back(here: URL, own: URL, { endsLogin, astray }: Outlook) {
  // Another path, name or scheme hides our login, and without one no greeting tells whether the panel is there.
  const seesLogin = own.pathname === base && own.hostname === location.hostname && own.protocol === location.protocol
  const known = seesLogin && !endsLogin
  const moves = own.href !== here.href
  const from = Date.now()
  let silent = false
  for (;;) {
    const waited = Date.now() - from
    // A panel that is slow to stop still answers under the address that it is about to leave.
    if (!(await answers(here.href))) silent = true
    else if (silent || !moves || waited > OLD_ONLY) return here
    if (waited > OLD_ONLY && moves) {
      restart.address = own.href
      restart.astray = Boolean(astray)
      if ((await greets(own.href)) || (waited > LEAP_AFTER && !known && !astray)) return own
    }
    restart.late = waited > TELL_AFTER
    await sleep(PAUSE)
  }
}

export const readPlace = () => api.post<Place>('setting/all')

/** Shows that the panel restarts, and gives its address once it is back. */
async function follow(place: Place, outlook: Outlook = {}) {
  const path = escaped(place.webBasePath)
  const here = new URL(path, location.origin)
  restart.address = here.href
  await stopped()
  const address = await back(here, ownAddress(place, path), outlook)
  oweRestart(false)
  return address
}

const open = (address: URL) => location.assign(`${address.href}panel/${route().path}`)

/** Restarts the panel and opens it again as soon as it answers, at its new address if that changed. */
export async function restartPanel() {
  const place = await readPlace()
  const { webDomain } = place
  const astray = webDomain !== '' && !isInAddress(webDomain) && !(await leadsHere(webDomain))
  await api.post('setting/restartPanel', {})
  const address = await follow(place, { astray })
  if (astray || address.href !== location.origin + base) return open(address)
  restart.address = ''
  restart.late = false
  toast(t('restart.done'))
}

/** For a panel that restarts by itself with other data or another version: the page is loaded anew. */
export const reopenAfterRestart = async (place: Place, outlook?: Outlook) => open(await follow(place, outlook))
