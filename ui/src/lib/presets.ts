import { api } from './api'
import { setCalendar } from './format.svelte'

/** What the operator's settings say about lists and forms. */
export interface Presets {
  pageSize: number
  datepicker: string
  expireDiff: number
  trafficDiff: number
  subEnable: boolean
  subURI: string
  subJsonEnable: boolean
  subJsonURI: string
  subClashEnable: boolean
  subClashURI: string
}

let loaded: Partial<Presets> = {}
export const presets = () => loaded

/** Pages wait for it; without an answer they go by their own defaults. */
export async function loadPresets() {
  loaded = await api.post<Presets>('setting/defaultSettings').catch(() => ({}))
  setCalendar(loaded.datepicker)
}
