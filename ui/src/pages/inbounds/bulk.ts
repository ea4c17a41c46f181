// What is done to the inbounds of a row, a selection or a whole list: each asks first, and tells what it did.
import { api } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { count } from '../../lib/format.svelte'
import { t } from '../../lib/i18n.svelte'
import { nameOf } from '../../lib/inbounds'
import { isUsedUp } from '../../lib/limits'
import { confirmedFor, eachOf, heading, listOf, tell, type Deed } from '../../lib/outcome'
import { toast } from '../../lib/toast.svelte'
import type { InboundRow } from '../../lib/types'
import { confirmed } from '../../parts/confirm.svelte'
import type { TableQuery } from '../../parts/table'
import { run } from '../clients/bulk'
import { loadClients } from '../clients/client'
import { wordsFor } from './form'

const disabling: Deed = {
  title: 'disable',
  question: 'inbound.disableAsk',
  button: 'inbound.disableCount',
  cutsOff: true,
}
const deletion: Deed = { title: 'delete', question: 'inbound.deleteAsk', button: 'inbound.deleteCount', cutsOff: true }
const reset: Deed = { title: 'inbound.resetTraffic', question: 'inbound.resetAsk', button: 'inbound.resetCount' }

const idsOf = (inbounds: InboundRow[]) => inbounds.map(({ id }) => id).join()
const countFound = async (query: Partial<TableQuery>) => (await loadClients({ ...query, pageSize: 1 })).filtered

/** How many clients the inbounds have. One who is on several counts once. */
const countClients = (inbounds: InboundRow[]) => countFound({ inbound: idsOf(inbounds) })

async function confirmedToCut(deed: Deed, inbounds: InboundRow[]) {
  const [affected, stranded] = await Promise.all([
    countClients(inbounds),
    countFound({ onlyInbound: idsOf(inbounds), filter: 'active,expiring,noServer' }),
  ])
  const told = [
    affected && t('inbound.affected', { count: affected }),
    stranded && t('inbound.stranded', { count: count(stranded) }),
  ]
  return confirmedFor(deed, inbounds.map(nameOf), told.filter(Boolean).join(' '))
}

const setEnable = (action: 'enable' | 'disable', inbounds: InboundRow[]) =>
  eachOf(
    action,
    inbounds,
    nameOf,
    ({ id }) => api.post(`inbounds/setEnable/${id}`, { enable: action === 'enable' }),
    wordsFor,
  )

export async function enable(inbounds: InboundRow[]) {
  const usedUp = inbounds.filter((one) => isUsedUp({ ...one, used: one.up + one.down }))
  const others = inbounds.filter((one) => !usedUp.includes(one))
  if (usedUp.length) toast(t('usedUp', { names: listOf(usedUp.map(nameOf)) }), 'error')
  if (others.length) await setEnable('enable', others)
}

export async function disable(inbounds: InboundRow[]) {
  if (await confirmedToCut(disabling, inbounds)) await setEnable('disable', inbounds)
}

/** Answers whether it was done. */
export async function remove(inbounds: InboundRow[]) {
  if (!(await confirmedToCut(deletion, inbounds))) return false
  const names = new Map(inbounds.map((inbound) => [inbound.id, nameOf(inbound)]))
  const { skipped = [] } = await change(
    api.post<{ skipped?: { id: number; reason: string }[] }>('inbounds/bulkDel', { ids: [...names.keys()] }),
  )
  const left = skipped.map(({ id, reason }) => ({ name: names.get(id)!, reason }))
  for (const { id } of skipped) names.delete(id)
  tell('delete', [...names.values()], left)
  return true
}

export async function removeClients(inbound: InboundRow) {
  const question = {
    title: heading('inbound.empty', [nameOf(inbound)]),
    text: t('inbound.emptyAsk', { name: listOf([nameOf(inbound)]) }),
    action: t('client.deleteCount', { count: await countClients([inbound]) }),
    cutsOff: true,
  }
  if (await confirmed(question)) await run('inbound.empty', `inbounds/${inbound.id}/delAllClients`)
}

export async function resetTraffic(inbounds: InboundRow[]) {
  if (!(await confirmedFor(reset, inbounds.map(nameOf)))) return
  await eachOf(reset.title, inbounds, nameOf, ({ id }) => api.post(`inbounds/${id}/resetTraffic`, {}))
}
