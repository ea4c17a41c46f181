// Downloading the core's data files.
import { api } from '../../../lib/api'
import { t } from '../../../lib/i18n.svelte'
import { Job } from '../../../lib/job.svelte'
import { live } from '../../../lib/live.svelte'
import { confirmed } from '../../../parts/confirm.svelte'
import { draft } from './draft.svelte'

/** It outlives the pages, as the download does. */
export const updating = new Job()

export const hasSource = (name = '') => draft.stored?.geodataSources.some(({ file }) => file === name)

/** Without a name it updates all files that have a source. */
export async function updateGeofile(name?: string) {
  const question = { text: t('geo.updateAsk'), action: t(name ? 'download' : 'geo.updateAll') }
  if (live.status?.xray.state === 'running' && !(await confirmed(question))) return
  await updating.run(() => api.post(name ? `server/updateGeofile/${name}` : 'server/updateGeofile'))
  await draft.verdicts.ask(draft.tokens) // also a failed update may have brought some files
}
