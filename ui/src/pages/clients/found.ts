// The actions of the menu above the list. They reach what its search and its filters find, and nobody else.
import { api } from '../../lib/api'
import { busyWith, change } from '../../lib/change.svelte'
import { download } from '../../lib/download'
import { t, type TextKey } from '../../lib/i18n.svelte'
import { confirmedFor, heading, tell } from '../../lib/outcome'
import { toast } from '../../lib/toast.svelte'
import type { ClientRow } from '../../lib/types'
import { confirmed } from '../../parts/confirm.svelte'
import { allRows, longestPage, type TableQuery, type TableView } from '../../parts/table'
import { deletion, emailsOf, resetTraffic, run, whom } from './bulk'
import { loadClients } from './client'

const find = (query: TableQuery) => busyWith(allRows(loadClients, query))

export async function exportFound({ query, narrowed }: TableView) {
  const all = await busyWith(api.get<{ client: { email: string } }[]>('clients/export'))
  const found = narrowed && new Set(emailsOf(await find(query)))
  download('clients.json', JSON.stringify(found ? all.filter(({ client }) => found.has(client.email)) : all))
}

export async function resetFound({ query, narrowed, found }: TableView) {
  if (narrowed) return resetTraffic(await find(query))
  const question = {
    title: heading('inbound.resetTraffic', [t('client.all')]),
    text: t('client.resetAllAsk'),
    action: t('client.resetCount', { count: found }),
  }
  if (!(await confirmed(question))) return
  await change(api.post('clients/resetAllTraffics'))
  tell('inbound.resetTraffic', { length: found })
}

/** Looks again after the question: who was extended or given an inbound meanwhile stays. */
async function deleteSome(title: TextKey, question: TextKey, look: () => Promise<ClientRow[]>) {
  const named = await busyWith(look())
  if (!named.length) return toast(`${t(title)} · ${t('bulk.nobody')}`)
  if (!(await confirmedFor({ ...deletion, title, question }, emailsOf(named)))) return
  const still = new Set((await busyWith(look())).map(({ id }) => id))
  await run(title, 'clients/bulkDel', whom(named.filter(({ id }) => still.has(id))))
}

/** The clients who are used up. Those that renew by themselves are only waiting. */
async function findDepleted(query: TableQuery) {
  const shown = ['', 'depleted'].includes(query.filter) && query.autoRenew !== 'on'
  return shown ? find({ ...query, filter: 'depleted', autoRenew: 'off' }) : []
}

/** Whoever has no inbound, also if he is off or ended, which the filter leaves out. Sorted by inbounds they come first. */
async function findOrphans(query: TableQuery) {
  const found: ClientRow[] = []
  for (let page = 1; ; page++) {
    const { items } = await loadClients({ ...query, sort: 'inboundIds', order: '', page, pageSize: longestPage })
    const orphans = items.filter(({ inboundIds }) => !inboundIds?.length)
    found.push(...orphans)
    if (!orphans.length) return found
  }
}

export const deleteDepleted = ({ query }: TableView) =>
  deleteSome('client.deleteDepleted', 'client.depletedAsk', () => findDepleted(query))
export const deleteOrphans = ({ query }: TableView) =>
  deleteSome('client.deleteOrphans', 'client.deleteAsk', () => findOrphans(query))
