// A host group on its way from the panel into the form, and back.
import { api, type Stored } from '../../lib/api'
import { change } from '../../lib/change.svelte'
import { untilKept } from '../../lib/kept'
import { confirmedFor, tell, type Deed } from '../../lib/outcome'

/** As far as the pages read it. Empty lists are null. */
export interface HostGroup {
  groupId: string
  remark: string
  inboundIds: number[]
  /** Addresses, each perhaps with a port; an empty one is the inbound's own. */
  hosts: string[] | null
  /** Of the addresses that name none; 0 is the inbound's. */
  port: number
  sortOrder: number
  isDisabled: boolean
  tags?: string[] | null
}

const pathOf = encodeURIComponent

export const listGroups = () => api.get<HostGroup[]>('hosts/list')

export const newGroup = (inboundIds: number[], sortOrder: number) => ({
  groupId: '',
  remark: '',
  inboundIds,
  hosts: [],
  port: 0,
  sortOrder,
  isDisabled: false,
  security: 'same',
  randomCount: 1,
  muxParams: '',
  sockoptParams: '',
  finalMask: '',
})

/** The panel writes the group's port behind each address, where it would win over a new one that is typed. */
export async function storedGroup(groupId: string): Promise<Stored<HostGroup>> {
  const { record: group, state } = await api.getStored<HostGroup>(`hosts/get/${pathOf(groupId)}`)
  const withPort = new RegExp(`^(?:\\[(.*)\\]|([^:]*)):${group.port}$`)
  const hosts = (group.hosts ?? []).map((entry) => entry.replace(withPort, '$1$2'))
  return { record: { ...group, hosts: hosts.some(Boolean) ? hosts : [] }, state }
}

/** Without an id the group is new. Answers with its hosts. */
export const saveGroup = (groupId: string, group: HostGroup, state?: string) =>
  change(api.post<{ groupId: string }[]>(groupId ? `hosts/update/${pathOf(groupId)}` : 'hosts/add', group, { state }))

/** Puts a group before or behind another, in the order that others have given them by now. */
export const move = ({ groupId }: HostGroup, side: 'before' | 'behind', other: HostGroup) =>
  change(
    untilKept(async () => {
      const { record, state } = await api.getStored<HostGroup[]>('hosts/list')
      const ids = record.map(({ groupId }) => groupId).filter((id) => id !== groupId)
      const place = ids.indexOf(other.groupId)
      if (ids.length === record.length || place < 0) return // deleted, as the list shows now
      await api.post(
        'hosts/reorder',
        { ids: ids.toSpliced(side === 'before' ? place : place + 1, 0, groupId) },
        { state },
      )
    }),
  )

const disabling: Deed = { title: 'disable', question: 'hosts.loseAsk', button: 'hosts.disableCount' }
const deletion: Deed = { title: 'delete', question: 'hosts.loseAsk', button: 'hosts.deleteCount' }
const namesOf = (groups: HostGroup[]) => groups.map(({ remark }) => remark)

async function run(title: Deed['title'], path: string, groups: HostGroup[], more = {}) {
  await change(api.post(`hosts/bulk/${path}`, { ids: groups.map(({ groupId }) => groupId), ...more }))
  tell(title, namesOf(groups))
}
export const enable = (groups: HostGroup[]) => run('enable', 'setEnable', groups, { enable: true })
export async function disable(groups: HostGroup[]) {
  if (await confirmedFor(disabling, namesOf(groups))) await run('disable', 'setEnable', groups, { enable: false })
}
/** Answers whether it was done. */
export async function remove(groups: HostGroup[]) {
  const agreed = await confirmedFor(deletion, namesOf(groups))
  if (agreed) await run('delete', 'del', groups)
  return agreed
}
