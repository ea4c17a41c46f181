// What is wrong with the panel and its machine. The core tells its own troubles.
import type { TextKey } from './i18n.svelte'
import type { Status, Trouble } from './types'

/** Where to look into each kind of trouble, unless it is one of an inbound. */
const pages: Record<Trouble['part'], string | undefined> = {
  nodes: 'nodes',
  leftOut: 'inbounds',
  subscriptions: 'subscriptions',
  certificate: 'settings',
  endedCertificate: 'settings',
  endingCertificate: 'settings',
  telegram: 'settings/notifications',
  discord: 'settings/notifications',
  mail: 'settings/notifications',
  trafficReport: 'settings',
  ldap: 'settings/directory',
  reality: 'inbounds',
  expiry: 'clients?sort=expiryTime',
  copy: 'nodes',
  claim: undefined,
  database: undefined,
}

/** These keep clients from connecting, or their apps from fetching what they need for it. */
const cutting: Trouble['part'][] = ['nodes', 'leftOut', 'subscriptions', 'endedCertificate', 'reality']

interface Notice {
  text: TextKey
  /** Only something that doesn't work has one; the rest are warnings. */
  reason?: string
  page?: string
  /** The operator may have this panel take over, or say that all is right. */
  answer?: TextKey
  cutsOff: boolean
}

/** All of it stands above each page, and keeps the overview from calling the panel healthy. */
export function noticesOf(status?: Status) {
  const notices: Notice[] = (status?.troubles ?? []).map(({ part, reason }) => ({
    text: `trouble.${part}`,
    reason,
    page: reason.startsWith('inbound "') ? 'inbounds' : pages[part],
    cutsOff: cutting.includes(part),
  }))
  const lead = status?.lead
  // While it doubts, it will know in a moment.
  if (lead && lead !== 'doubts')
    notices.push({
      text: `lead.${lead}`,
      answer: lead === 'older' ? 'lead.isRight' : 'lead.takeOver',
      cutsOff: false,
    })
  if (status?.diskFull) notices.push({ text: status.diskLacksFiles ? 'disk.files' : 'disk.full', cutsOff: false })
  if (status?.clockJumped) notices.push({ text: 'clock.jumped', cutsOff: false })
  if (status?.hasOtherUsers) notices.push({ text: 'account.others', page: 'account', cutsOff: false })
  return notices
}
