// The routes of inbounds and of the keys that their forms ask for.
import { clients, inbounds } from './data.mjs'
import { broadcast } from './websocket.mjs'

const changed = (result = null) => {
  broadcast('invalidate', { type: 'inbounds' })
  broadcast('invalidate', { type: 'clients' })
  return result
}
const refuse = (text) => {
  throw new Error(text)
}
const find = (id) => inbounds.find((one) => one.id === Number(id)) ?? refuse('record not found')
const clientsOf = (id) => clients.filter((client) => client.inboundIds?.includes(id))
const object = (value) => (typeof value === 'string' ? (value ? JSON.parse(value) : null) : value)

/** The record as the panel would store it, or its refusal. */
function checked(record) {
  const inbound = {
    ...record,
    settings: object(record.settings),
    streamSettings: object(record.streamSettings),
    sniffing: object(record.sniffing),
  }
  const other = inbounds.find((one) => one.port === inbound.port && one.id !== inbound.id)
  if (other) refuse(`Port ${inbound.port} is already used by inbound '${other.remark}' (#${other.id})`)
  const { security, tlsSettings } = inbound.streamSettings ?? {}
  if (
    security === 'tls' &&
    !(tlsSettings?.certificates?.[0]?.certificateFile || tlsSettings?.certificates?.[0]?.certificate)
  )
    refuse(
      'TLS certificate 1 is missing. Configure a certificate file path or certificate content before saving the inbound.',
    )
  return { ...inbound, tag: inbound.tag || `in-${inbound.port}-tcp` }
}
function add(record) {
  const id = Math.max(0, ...inbounds.map((one) => one.id)) + 1
  const inbound = checked({ ...record, id, up: 0, down: 0 })
  inbounds.push(inbound)
  return changed(inbound)
}
function remove(id) {
  inbounds.splice(inbounds.indexOf(find(id)), 1)
  for (const client of clients) client.inboundIds = client.inboundIds?.filter((one) => one !== id) ?? null
}

const fallbacks = new Map()

export const routes = {
  'GET inbounds/options': () =>
    inbounds.map(({ id, remark, tag, protocol, port, enable, streamSettings }) => ({
      id,
      remark,
      tag,
      protocol,
      port,
      enable,
      tlsFlowCapable: protocol === 'vless' && streamSettings?.network === 'tcp' && streamSettings.security !== 'none',
    })),
  'GET inbounds/list/slim': () =>
    inbounds.map((inbound) => ({
      ...inbound,
      clientStats: clientsOf(inbound.id).map(({ email, enable }) => ({ email, enable })),
    })),
  'GET inbounds/get/(\\d+)': ({ args }) => ({ ...find(args[0]), clientStats: null }),
  'POST inbounds/add': ({ body }) => add(body),
  'POST inbounds/import': ({ body }) => add(JSON.parse(body.data)),
  'POST inbounds/update/(\\d+)': ({ args, body }) => {
    const { enable } = find(args[0]) // has a route of its own
    return changed(Object.assign(find(args[0]), checked({ ...body, id: Number(args[0]) }), { enable }))
  },
  'POST inbounds/setEnable/(\\d+)': ({ args, body }) => {
    find(args[0]).enable = body.enable
    return changed()
  },
  'POST inbounds/bulkDel': ({ body }) => (body.ids.forEach(remove), changed({ deleted: body.ids.length })),
  'POST inbounds/(\\d+)/delAllClients': ({ args }) => {
    const gone = clientsOf(Number(args[0]))
    for (const client of gone) clients.splice(clients.indexOf(client), 1)
    return changed({ deleted: gone.length })
  },
  'POST inbounds/(\\d+)/resetTraffic': ({ args }) => changed(void Object.assign(find(args[0]), { up: 0, down: 0 })),
  'POST inbounds/resetAllTraffics': () =>
    changed(void inbounds.forEach((one) => Object.assign(one, { up: 0, down: 0 }))),
  'GET inbounds/(\\d+)/fallbacks': ({ args }) => fallbacks.get(args[0]) ?? [],
  'POST inbounds/(\\d+)/fallbacks': ({ args, body }) => changed(void fallbacks.set(args[0], body.fallbacks)),
  'GET nodes/list': () => [],
  'GET server/getNewVlessEnc': () => ({
    auths: [
      {
        label: 'X25519',
        decryption: 'mlkem768x25519plus.native.600s.key',
        encryption: 'mlkem768x25519plus.native.0rtt.key',
      },
    ],
  }),
  'POST server/scanRealityTargets': () => [
    { feasible: true, target: 'example.com:443', serverNames: ['example.com', 'www.example.com'], latencyMs: 12 },
    { feasible: false, target: 'example.org:443', serverNames: null, latencyMs: 0 },
  ],
}
