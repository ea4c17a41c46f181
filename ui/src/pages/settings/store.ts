import { api } from '../../lib/api'
import { besideSecret } from '../../parts/form'
import type { Settings } from './fields/setting'

export const storedSettings = () => api.postStored<Settings>('setting/all')
export const readSettings = async () => (await storedSettings()).record

/** Saves these members; the panel keeps all others as it has them now, whoever changed them meanwhile. */
export async function saveSettings(changes: Settings, state?: string) {
  const body = Object.entries(changes).map(([key, value]) =>
    value === null ? [besideSecret('clear', key), true] : [key, value],
  )
  await api.post('setting/update', Object.fromEntries(body), { state })
}
