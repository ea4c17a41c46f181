// Plays what outbounds are made from: a list of share links, WARP and NordVPN.
import { once } from 'node:events'
import { createServer } from 'node:http'
import { after } from 'node:test'
import { freePort } from './panel.mjs'

const countries = [
  { id: 81, name: 'Germany' },
  { id: 108, name: 'Japan' },
]
const keyOf = (letter) => Buffer.alloc(32, letter).toString('base64')
const nordServer = (name, station, load) => ({
  name,
  hostname: `${name.toLowerCase().replace(/\W+/g, '')}.nordvpn.com`,
  station,
  load,
  technologies: [{ id: 35, metadata: [{ name: 'public_key', value: keyOf('n') }] }],
})

export async function startProviders() {
  const port = await freePort()
  const site = `http://127.0.0.1:${port}`
  const devices = new Map()
  const provider = {
    site,
    /** What the list gives; a number is a status. */
    list: '',
    nordToken: 'nord-token',
    license: 'a-license-of-some-length-1234',
    /** Tell the panel where these are. */
    variables: { TOLVI_WARP_API: site, TOLVI_NORDVPN_API: site },
  }

  function warp(method, id, body) {
    if (method === 'POST') {
      const number = devices.size + 1
      const device = { key: body.key, token: `token-${number}` }
      devices.set(`device-${number}`, device)
      device.config = {
        client_id: Buffer.from([1, 2, number]).toString('base64'),
        interface: { addresses: { v4: `172.16.0.${number}`, v6: `fd00::${number}` } },
        peers: [{ public_key: keyOf('w'), endpoint: { host: '198.51.100.1:2408' } }],
      }
      return { id: `device-${number}`, token: device.token, account: { license: 'free' }, config: device.config }
    }
    const device = devices.get(id)
    if (method === 'PUT') return body.license === provider.license ? { id: 'account' } : undefined
    return device && { id, config: device.config }
  }
  function nord({ url, headers }) {
    if (url.includes('/credentials')) {
      const expected = Buffer.from(`token:${provider.nordToken}`).toString('base64')
      return headers.authorization === `Basic ${expected}` ? { nordlynx_private_key: keyOf('p') } : undefined
    }
    if (url.includes('/countries')) return countries
    return { servers: [nordServer('Germany #1', '198.51.100.2', 70), nordServer('Germany #2', '198.51.100.3', 20)] }
  }

  const server = createServer(async (request, response) => {
    const chunks = await request.toArray()
    const answer = (status, body) => response.writeHead(status).end(body)
    if (request.url === '/list')
      return typeof provider.list === 'number' ? answer(provider.list) : answer(200, provider.list)
    const body = chunks.length ? JSON.parse(Buffer.concat(chunks)) : undefined
    const known = request.url.startsWith('/v0a') ? warp(request.method, request.url.split('/')[3], body) : nord(request)
    if (known) answer(200, JSON.stringify(known))
    else answer(401, JSON.stringify({ errors: [{ message: 'Not allowed' }] }))
  }).listen(port, '127.0.0.1')
  await once(server, 'listening')
  after(() => server.close())
  return provider
}
