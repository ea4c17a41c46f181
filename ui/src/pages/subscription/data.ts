// What the subscription server tells its page.
import { base } from '../../lib/panel'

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
}

export const used = (data: SubscriptionData) => data.downloadByte + data.uploadByte

/** A client that runs out is also switched off, so the reason comes first. */
export function stateOf(data: SubscriptionData) {
  if (data.expire && data.expire * 1000 <= Date.now()) return 'sub.expired'
  if (data.totalByte && used(data) >= data.totalByte) return 'state.depleted'
  return data.enabled ? 'state.active' : 'state.deactive'
}

/** Everything but the links, as it is now. Nothing if the server can't be reached. */
export async function currentValues(id: string): Promise<Partial<SubscriptionData> | undefined> {
  try {
    return await (await fetch(`${base}${encodeURIComponent(id)}?format=info`)).json()
  } catch {
    return undefined
  }
}
