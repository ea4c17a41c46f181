// The published releases of the core.
import { api, ApiError } from './api'
import { t } from './i18n.svelte'
import { Job } from './job.svelte'

/** It outlives the pages, as the download does. */
export const installing = new Job()

export const numberOf = (tag: string) => tag.replace(/^v/, '')

/** Their tags, the newest first; never none. */
export async function releases() {
  const tags = await api.get<string[]>('server/getXrayVersion')
  if (!tags.length) throw new ApiError(t('core.noReleases'))
  return tags.sort((a, b) => numberOf(b).localeCompare(numberOf(a), 'en', { numeric: true }))
}

/** Without a tag it takes the newest. */
export const install = (tag?: string) =>
  installing.run(async () => api.post(`server/installXray/${encodeURIComponent(tag ?? (await releases())[0]!)}`))
