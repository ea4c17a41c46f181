import { api } from './api'
import { setCalendar } from './format.svelte'
import { t } from './i18n.svelte'
import { setZone } from './zone.svelte'

/** What the operator's settings say about lists and forms. */
export interface Presets {
  pageSize: number
  datepicker: string
  timeZone: string
  expireDiff: number
  trafficDiff: number
  subEnable: boolean
  subURI: string
  subJsonEnable: boolean
  subJsonURI: string
  subClashEnable: boolean
  subClashURI: string
  happLinkEnable: boolean
}

let loaded: Partial<Presets> = {}
export const presets = () => loaded

/** The page that sets when clients count as "ending soon", for as long as none ever does. */
export function expiringSetUp() {
  if (loaded.expireDiff !== 0 || loaded.trafficDiff !== 0) return undefined
  return `settings?search=${encodeURIComponent(t('state.expiring'))}`
}

/** Pages wait for it; without an answer they go by their own defaults. */
export async function loadPresets() {
  loaded = await api.post<Presets>('setting/defaultSettings').catch(() => ({}))
  setCalendar(loaded.datepicker)
  setZone(loaded.timeZone)
}
