// Inbounds, clients and routing for tests and for work on the pages, made through the panel's API.
import { writeGeodata } from './geodata.mjs'
import { freePort } from './panel.mjs'

export const GB = 2 ** 30
export const DAY = 86_400_000

const reality = {
  network: 'tcp',
  security: 'reality',
  realitySettings: {
    target: 'example.com:443',
    serverNames: ['example.com'],
    privateKey: Buffer.alloc(32, 64).toString('base64url'),
    shortIds: ['0123abcd'],
  },
}
const kinds = {
  vless: { settings: { clients: [], decryption: 'none' }, streamSettings: reality },
  vmess: { settings: { clients: [] }, streamSettings: { network: 'ws', security: 'none' } },
  trojan: { settings: { clients: [] }, streamSettings: reality },
  wireguard: { settings: { clients: [], secretKey: Buffer.alloc(32, 64).toString('base64') } },
  amneziawg: { settings: {} },
  http: { settings: { accounts: [{ user: 'user', pass: 'secret' }] } },
}

/** Answers its id. */
export async function addInbound(panel, remark, protocol = 'vless', more = {}) {
  const inbound = { remark, protocol, enable: true, port: await freePort(), ...kinds[protocol], ...more }
  return (await panel.post('inbounds/add', inbound)).id
}

/** Lets a panel manage another one. */
export async function addNode(panel, name, node) {
  const { hostname: address, port, pathname: basePath } = new URL(node.site)
  const access = { scheme: 'http', address, port: Number(port), basePath, apiToken: node.token }
  await panel.post('nodes/add', { name, ...access, enable: true, allowPrivateAddress: true })
}

/** Each client is a name, or its members; `used` are bytes of traffic. */
export async function addClients(panel, inboundIds, clients) {
  const members = clients.map((client) => (typeof client === 'string' ? { email: client } : client))
  const { skipped } = await panel.post(
    'clients/bulkCreate',
    members.map((client) => ({ client, inboundIds })),
  )
  if (skipped) throw new Error(JSON.stringify(skipped))
  for (const { email, used } of members)
    if (used) await panel.post(`clients/updateTraffic/${encodeURIComponent(email)}`, { upload: 0, download: used })
}

/** A panel without a core looks at the limits of its clients and inbounds only after changes such as an import. */
export const enforceLimits = (panel) => panel.post('clients/import', { data: '[]' })

export const templateOf = async (panel) => JSON.parse(await panel.post('xray/')).xraySetting

/** Answers the core's template as `change` left it. */
export async function changeTemplate(panel, change) {
  const template = await templateOf(panel)
  change(template)
  await panel.post('xray/update', { xraySetting: template })
  return template
}

function addRouting(template) {
  template.log.access = 'access.log'
  template.dns = { servers: ['9.9.9.9', { address: '10.0.0.53', domains: ['domain:office.example'] }] }
  template.outbounds.push({
    tag: 'abroad',
    protocol: 'trojan',
    settings: { address: 'a.very.long.name.of.a.server.example.com', port: 443, password: 'secret' },
    streamSettings: { network: 'ws', security: 'tls' },
  })
  template.routing.balancers = [{ tag: 'any', selector: ['abroad', 'direct'] }]
  template.routing.rules.push({ comment: 'News', domain: ['geosite:news', 'geosite:video'], balancerTag: 'any' })
}

/** A panel as it looks after some months. */
export async function addSamples(panel, count = 120) {
  writeGeodata(panel.core.folder)
  await changeTemplate(panel, addRouting)

  const main = await addInbound(panel, 'Main')
  const others = [
    await addInbound(panel, 'Behind a CDN', 'vmess', { total: 500 * GB, expiryTime: Date.now() + 90 * DAY }),
    await addInbound(panel, 'Routers', 'wireguard'),
  ]
  await addInbound(panel, 'Office', 'http', { enable: false })
  await panel.post('hosts/add', {
    remark: 'CDN',
    inboundIds: [main, others[0]],
    hosts: ['a.very.long.name.of.a.server.cdn.example.com', '198.51.100.0/24'],
    port: 443,
    security: 'tls',
  })
  await panel.post('hosts/add', { remark: 'Direct', inboundIds: [main], sortOrder: 1 })
  await panel.post('sub-balancers', { remark: 'Auto', strategy: 'leastLoad', inboundIds: [main, others[0]] })

  const people = ['anna', 'hugo', 'leila', 'minh', 'olga', 'زهرا', 'a.very.long.name.of.somebody@example.com']
  const clients = Array.from({ length: count }, (_, index) => ({
    email: `${people[index % people.length]}-${index + 1}`,
    enable: index % 11 !== 3,
    totalGB: [50, 0, 100, 10][index % 4] * GB,
    used: count - index < 40 ? ((index * 7) % 53) * 400_000_000 : 0,
    expiryTime: index % 5 ? Date.now() + ((index % 40) - 2.5) * DAY : (index % 2) * -30 * DAY,
    group: ['family', '', 'trial', 'resellers'][index % 4],
    comment: index % 6 ? '' : 'Pays by the month',
  }))
  await addClients(panel, [main], clients.slice(0, -10))
  await addClients(panel, [main, ...others], clients.slice(-10))
}
