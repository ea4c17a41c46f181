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
  copy: undefined,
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
  cutsOff: boolean
}

export interface Answer {
  label: TextKey
  route: string
  /** The question before it. */
  ask?: TextKey
  /** The panel restarts with other data. */
  restarts?: boolean
}

const takeOver: Answer = { label: 'lead.takeOver', route: 'server/takeOver', ask: 'lead.ask' }
const goOnAlone: Answer = { label: 'lead.alone', route: 'server/goOnAlone', ask: 'lead.aloneAsk', restarts: true }

/** What the operator can have the panel do about a notice, by its text. */
export const answers: Partial<Record<TextKey, Answer[]>> = {
  'trouble.copy': [
    { label: 'lead.thisOne', route: 'server/takeOver' },
    { label: 'lead.otherOne', route: 'server/stepBack', ask: 'lead.otherAsk' },
  ],
  'lead.older': [{ label: 'lead.isRight', route: 'server/takeOver' }],
  'lead.waits': [takeOver],
  'lead.rests': [takeOver, goOnAlone],
  'lead.replaced': [takeOver, goOnAlone],
}

/** All of it stands above each page, and keeps the overview from calling the panel healthy. */
export function noticesOf(status?: Status) {
  const notices: Notice[] = (status?.troubles ?? []).map(({ part, reason }) => ({
    text: `trouble.${part}`,
    reason,
    page: reason.startsWith('inbound "') ? 'inbounds' : pages[part],
    cutsOff: cutting.includes(part),
  }))
  if (status?.lead) notices.push({ text: `lead.${status.lead}`, cutsOff: false })
  if (status?.diskFull) notices.push({ text: status.diskLacksFiles ? 'disk.files' : 'disk.full', cutsOff: false })
  if (status?.clockJumped) notices.push({ text: 'clock.jumped', cutsOff: false })
  if (status?.hasOtherUsers) notices.push({ text: 'account.others', page: 'account', cutsOff: false })
  return notices
}
