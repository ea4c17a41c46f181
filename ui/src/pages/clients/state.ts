import { duration, moment } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { namesAmong } from '../../lib/inbounds'
import { live } from '../../lib/live.svelte'
import { isExpired, isUsedUp } from '../../lib/limits'
import { listOf } from '../../lib/outcome'
import { presets } from '../../lib/presets'
import type { ClientRow, Hindrance, InboundOption } from '../../lib/types'
import { DAY, GB } from '../../lib/units'

/** The newest figures that the browser has. */
export const trafficOf = ({ email, traffic }: ClientRow) =>
  live.clientTraffic.get(email) ?? traffic ?? { up: 0, down: 0, lastOnline: 0 }

export function usedBy(client: ClientRow) {
  const { up, down } = trafficOf(client)
  return up + down
}

/** Whether it is his own limit or switch, which his state tells. */
const isOwn = (reason: Hindrance['reason']): reason is 'ended' | 'usedUp' | 'off' =>
  ['ended', 'usedUp', 'off'].includes(reason)

/** Whether an operator keeps him out. Whoever has ended by himself can still be switched off, and stays so once extended. */
export const isSwitchedOff = ({ enable, traffic }: ClientRow) => !enable && !traffic?.endedBy

/** The filter of the list that finds this client. */
export function stateOf(client: ClientRow) {
  const { enable, expiryTime, totalGB: total, traffic, served, hindrances } = client
  const { expireDiff = 0, trafficDiff = 0 } = presets()
  const used = usedBy(client)
  if (isUsedUp({ expiryTime, total, used }) || (!enable && traffic?.endedBy)) return 'depleted'
  if (!enable) return 'deactive'
  if (!served && !hindrances?.some(({ reason }) => isOwn(reason))) return 'noServer'
  const shortOfTime = expiryTime > 0 && expiryTime < live.now() + expireDiff * DAY
  const shortOfTraffic = total > 0 && total - used < trafficDiff * GB
  return shortOfTime || shortOfTraffic ? 'expiring' : 'active'
}

/** What else keeps somebody from being served as he should be. */
export function hindrancesOf(client: ClientRow, inbounds: InboundOption[]) {
  return (client.hindrances ?? []).flatMap(({ reason, inbounds: ids }) => {
    if (isOwn(reason)) return []
    return [t(`hindrance.${reason}`) + (ids ? `: ${listOf(namesAmong(inbounds, ids))}` : '')]
  })
}

/**
 * The state in words. The filter "depleted" also finds those whose time is over, and those who stay off once they are
 * extended.
 */
export function stateName(client: ClientRow) {
  const state = stateOf(client)
  if (state === 'noServer') return t('hindrance.noServer')
  if (state !== 'depleted') return t(`state.${state}`)
  const ended = t(isExpired(client.expiryTime) ? 'sub.expired' : 'state.depleted')
  return isSwitchedOff(client) ? `${ended} · ${t('state.deactive')}` : ended
}

/** The panel counts somebody who was cut off among those who are online for some seconds more. */
export const isOnline = ({ email, enable }: ClientRow) => enable && live.online.has(email)

/** A client's end in words; `tell` is for one that has a fixed moment. */
export function endOf({ expiryTime }: ClientRow, tell = moment) {
  if (expiryTime < 0) return t('client.afterFirstUse', { time: duration(-expiryTime / 1000) })
  return expiryTime ? tell(expiryTime) : t('never')
}
