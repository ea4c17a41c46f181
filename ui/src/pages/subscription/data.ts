// What the subscription server tells its page.
import { listed } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { base } from '../../lib/panel'
import type { Hindrance } from '../../lib/types'

export interface SubscriptionData {
  sId: string
  enabled: boolean
  isOnline: boolean
  downloadByte: number
  uploadByte: number
  totalByte: number
  /** In seconds; 0 for never. */
  expire: number
  lastOnline: number
  subTitle: string
  subUrl: string
  subJsonUrl: string
  subClashUrl: string
  subSupportUrl: string
  announce: string
  links: string[]
  emails: string[]
  datepicker: string
  /** In which the operator's days begin. */
  timeZone: string
  /** How many devices have fetched it, and how many may; 0 for any number. */
  devices: number
  deviceLimit: number
  /** The most important reason for which the client isn't served as he should be, or nothing. */
  hindrance: Hindrance['reason'] | ''
  /** Those of his servers that don't work, if others do. */
  hinderedServers: string
}

export const used = (data: SubscriptionData) => data.downloadByte + data.uploadByte

/** What the client reads of it, and can do about it. */
export function adviceFor({ hindrance, hinderedServers }: SubscriptionData) {
  switch (hindrance) {
    case '':
      return undefined
    case 'inboundOff':
    case 'coreStopped':
    case 'serverAway':
    case 'leftOut':
      return hinderedServers
        ? t('sub.why.servers', { names: listed(hinderedServers.split(', ')) })
        : t('sub.why.server')
    default:
      return t(`sub.why.${hindrance}`)
  }
}

/** Everything but the links, as it is now. Nothing if the server can't be reached. */
export async function currentValues(id: string): Promise<Partial<SubscriptionData> | undefined> {
  try {
    return await (await fetch(`${base}${encodeURIComponent(id)}?format=info`)).json()
  } catch {
    return undefined
  }
}
