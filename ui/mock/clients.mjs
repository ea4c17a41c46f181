// The routes of clients and their groups.
import { clientPage, clients, groups } from './data.mjs'
import { broadcast } from './websocket.mjs'

const refuse = (msg) => {
  throw new Error(msg)
}
const find = (email) => clients.find((client) => client.email === email) ?? refuse('record not found')
const changed = (result = null) => (broadcast('invalidate', { type: 'clients' }), result)
const drop = (client) => clients.splice(clients.indexOf(client), 1)

const access = {
  uuid: '3b8c7a52-6f0e-4a7e-9d6c-0f6c1f0d7a11',
  password: 'n4xv0q7k2m',
  auth: '',
  secret: '',
  flow: '',
  security: 'auto',
  allowedIPs: '',
}
const limits = { limitHwid: 0, tgId: 0, resetDay: 0, resetWeekday: 0, resetMax: 0, trafficReset: 'never' }
/** A row as the panel stores it. */
const recordOf = ({ traffic, inboundIds, externalLinks, ...client }) => ({
  ...access,
  ...limits,
  trafficResetDay: 1,
  ...client,
})
/** The members that a client is sent with and stored under other names. */
function stored({ id, allowedIPs, ...client }) {
  return { ...client, uuid: id, allowedIPs: allowedIPs?.join(',') ?? '' }
}

function add({ client, inboundIds }) {
  if (!inboundIds?.length) refuse('at least one inbound is required')
  if (clients.some(({ email }) => email === client.email)) refuse(`email already in use: ${client.email}`)
  const traffic = { up: 0, down: 0, lastOnline: 0 }
  clients.push({ ...stored(client), inboundIds, traffic, createdAt: Date.now() })
  return changed()
}
function update(email, client) {
  const old = find(email)
  if (client.email !== email && clients.some((one) => one.email === client.email))
    refuse(`Duplicate email: ${client.email}`)
  return changed(void Object.assign(old, stored(client))) // the inbounds stay as they are
}
const move = (emails, change) => {
  for (const client of emails.map(find)) client.inboundIds = change(client.inboundIds ?? [])
  return changed()
}
const join = (emails, ids) => move(emails, (old) => [...new Set([...old, ...ids])].sort((a, b) => a - b))
const leave = (emails, ids) => move(emails, (old) => old.filter((id) => !ids.includes(id)))
const reset = (some) => changed(void some.forEach((client) => Object.assign(client.traffic, { up: 0, down: 0 })))
const each = (emails, change) => (emails.forEach((email) => change(find(email))), changed())
const depleted = ({ totalGB, traffic, expiryTime }) =>
  (totalGB && traffic.up + traffic.down >= totalGB) || (expiryTime > 0 && expiryTime <= Date.now())
function removeAll(test) {
  const gone = clients.filter(test)
  gone.forEach(drop)
  return changed({ deleted: gone.length })
}

const ofGroup = (name) => clients.filter(({ group }) => group === name)
const figures = (name) => {
  const members = ofGroup(name)
  const trafficUsed = members.reduce((sum, { traffic }) => sum + traffic.up + traffic.down, 0)
  return { name, clientCount: members.length, trafficUsed }
}
function regroup(old, name) {
  const members = ofGroup(old)
  for (const client of members) client.group = name
  groups.splice(groups.indexOf(old), 1, ...(name ? [name] : []))
  return changed({ affected: members.length })
}

export const routes = {
  'GET clients/list/paged': ({ query }) => clientPage(query),
  'GET clients/get/([^/]+)': ({ args }) => {
    const client = find(args[0])
    return { client: recordOf(client), inboundIds: client.inboundIds, externalLinks: client.externalLinks ?? [] }
  },
  'POST clients/add': ({ body }) => add(body),
  'POST clients/update/([^/]+)': ({ args, body }) => update(args[0], body),
  'POST clients/([^/]+)/attach': ({ args, body }) => join([args[0]], body.inboundIds),
  'POST clients/([^/]+)/detach': ({ args, body }) => leave([args[0]], body.inboundIds),
  'POST clients/([^/]+)/externalLinks': ({ args, body }) => changed(void Object.assign(find(args[0]), body)),
  'GET clients/links/([^/]+)': ({ args }) => [
    `vless://3b8c7a52-6f0e-4a7e-9d6c-0f6c1f0d7a11@203.0.113.7:443?type=tcp&security=reality&sni=example.com&fp=chrome&pbk=qk3sJ2m0vS0zv2u3gKx6mYQf3bQ9#${args[0]}`,
    `trojan://n4xv0q7k2m@203.0.113.7:8443?type=ws&security=tls&sni=example.com#${args[0]}`,
  ],
  'POST clients/hwids/([^/]+)': () => [
    {
      id: 1,
      lastSeen: Date.now() - 4e6,
      userAgent: 'app/2',
      deviceOs: 'Android',
      osVersion: '15',
      deviceModel: 'Phone',
    },
  ],
  'POST clients/ips/([^/]+)': () => [{ ip: '198.51.100.23', time: '2026-03-04 12:30:00', node: '' }],
  'POST clients/clearIps/([^/]+)': () => null,
  'DELETE clients/hwids/.+': () => null,
  'POST clients/renewalPreview': ({ body }) => ({ renewAt: body.expiryTime, canRenew: body.expiryTime > 0 }),
  'POST clients/bulkEnable': ({ body }) => {
    each(body.emails, (client) => (client.enable = true))
    return { changed: body.emails.length }
  },
  'POST clients/bulkDisable': ({ body }) => {
    each(body.emails, (client) => (client.enable = false))
    return { changed: body.emails.length }
  },
  'POST clients/bulkDel': ({ body }) => (each(body.emails, drop), { deleted: body.emails.length }),
  'POST clients/bulkResetTraffic': ({ body }) => (reset(body.emails.map(find)), { affected: body.emails.length }),
  'POST clients/bulkAdjust': ({ body: { emails, addDays, addBytes } }) => {
    const limited = emails.map(find).filter((client) => client.expiryTime > 0 || client.totalGB > 0)
    for (const client of limited) {
      if (client.expiryTime > 0) client.expiryTime += addDays * 86_400_000
      if (client.totalGB > 0) client.totalGB += addBytes
    }
    const skipped = emails
      .filter((email) => !limited.includes(find(email)))
      .map((email) => ({ email, reason: 'unlimited expiry' }))
    return changed({ adjusted: limited.length, skipped })
  },
  'POST clients/bulkAttach': ({ body: { emails, inboundIds } }) => {
    join(emails, inboundIds)
    return { attached: emails, skipped: [], errors: [] }
  },
  'POST clients/bulkDetach': ({ body: { emails, inboundIds } }) => {
    leave(emails, inboundIds)
    return { detached: emails, skipped: [], errors: [] }
  },
  'POST clients/resetAllTraffics': () => reset(clients),
  'POST clients/delDepleted': () => removeAll(depleted),
  'POST clients/delOrphans': () => removeAll(({ inboundIds }) => !inboundIds?.length),
  'GET clients/export': () => clients.map((client) => ({ client: recordOf(client), inboundIds: client.inboundIds })),
  'POST clients/bulkCreate': ({ body }) => (body.forEach(add), { created: body.length }),
  'POST clients/import': ({ body }) => {
    const list = JSON.parse(body.data)
    list.forEach(add)
    return { created: list.length }
  },
  'GET clients/groups': () => groups.map(figures),
  'POST clients/groups/create': ({ body: { name } }) => {
    if (groups.includes(name)) refuse(`group already exists: ${name}`)
    groups.push(name)
    return changed({ name })
  },
  'POST clients/groups/rename': ({ body }) => regroup(body.oldName, body.newName),
  'POST clients/groups/delete': ({ body }) => regroup(body.name, ''),
  'POST clients/groups/resetTraffic': ({ body }) => (reset(ofGroup(body.name)), { name: body.name }),
  'POST clients/groups/bulkAdd': ({ body }) => {
    each(body.emails, (client) => (client.group = body.group))
    return { affected: body.emails.length }
  },
  'POST clients/groups/bulkRemove': ({ body }) => {
    each(body.emails, (client) => (client.group = ''))
    return { affected: body.emails.length }
  },
}
