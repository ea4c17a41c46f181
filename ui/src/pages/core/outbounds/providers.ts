// VPN providers from which outbounds are made: who is signed in, what there is to choose from, and the outbound itself.
import { api } from '../../../lib/api'
import { countryName, type TextKey } from '../../../lib/i18n.svelte'
import type { Field, Option } from '../../../parts/form'
import type { Item } from '../template/config'

export interface Provider {
  name: string
  /** Who is signed in; nothing if nobody is. */
  account: () => Promise<string | undefined>
  signOut: () => Promise<unknown>
  /** Missing where anybody may have an outbound. */
  signIn?: { note: TextKey; start: Item; fields: Field<any>[]; send: (values: any) => Promise<unknown> }
  /** Missing where there is no choice. */
  countries?: () => Promise<Option[]>
  servers?: (country: string) => Promise<Option[]>
  /** The outbound for a server that `servers` gave. */
  outbound: (server: string) => Promise<Item>
}

/** WARP and NordVPN answer with JSON in a text, which is empty if there is nothing. */
async function read<T>(path: string, fields: Record<string, string> = {}): Promise<T | undefined> {
  const text = await api.postForm<string>(`xray/${path}`, fields)
  return text ? JSON.parse(text) : undefined
}

const wireguard = (tag: string, settings: Item, peer: Item): Item => ({
  tag,
  protocol: 'wireguard',
  settings: { mtu: 1420, ...settings, peers: [{ allowedIPs: ['0.0.0.0/0', '::/0'], ...peer }] },
})

interface WarpDevice {
  client_id?: string
  interface: { addresses: { v4?: string; v6?: string } }
  peers: { public_key: string; endpoint: { host: string } }[]
}
interface WarpAccount {
  device_id: string
  private_key: string
  license_key: string
}
const warpAccount = () => read<WarpAccount>('warp/data')

async function warpDevice(): Promise<{ key: string; device: WarpDevice }> {
  const account = await warpAccount()
  if (account) {
    const { config } = (await read<{ config: WarpDevice }>('warp/config'))!
    return { key: account.private_key, device: config }
  }
  const { data, config } = (await read<{ data: WarpAccount; config: { config: WarpDevice } }>('warp/reg'))!
  return { key: data.private_key, device: config.config }
}

/** The panel finds this outbound by its tag when it gives it a new address. */
export const warpTag = 'warp'

const warp: Provider = {
  name: 'WARP',
  account: async () => (await warpAccount())?.device_id,
  signOut: () => read('warp/del'),
  async outbound() {
    const { key, device } = await warpDevice()
    const { v4, v6 } = device.interface.addresses
    const [peer] = device.peers
    const reserved = Array.from(atob(device.client_id ?? ''), (byte) => byte.charCodeAt(0))
    return wireguard(
      warpTag,
      {
        mtu: 1280,
        secretKey: key,
        address: [...(v4 ? [`${v4}/32`] : []), ...(v6 ? [`${v6}/128`] : [])],
        ...(reserved.length ? { reserved } : {}),
      },
      { publicKey: peer!.public_key, endpoint: peer!.endpoint.host },
    )
  },
}

interface NordServer {
  name: string
  hostname: string
  /** Its address. */
  station: string
  load: number
  technologies: { metadata?: { name: string; value: string }[] | null }[]
}
const nordKeyOf = ({ technologies }: NordServer) =>
  technologies.flatMap(({ metadata }) => metadata ?? []).find(({ name }) => name === 'public_key')?.value

const nord: Provider = {
  name: 'NordVPN',
  account: async () => ((await read('nord/data')) ? 'NordVPN' : undefined),
  signOut: () => read('nord/del'),
  signIn: {
    note: 'vpn.nordNote',
    start: { token: '', key: '' },
    fields: [
      {
        key: 'token',
        label: 'vpn.token',
        type: 'password',
        check: ({ token, key }) => (token.trim() || key.trim() ? undefined : 'form.required'),
      },
      { key: 'key', label: 'vpn.key', type: 'password' },
    ],
    send: ({ token, key }) =>
      token.trim() ? read('nord/reg', { token: token.trim() }) : read('nord/setKey', { key: key.trim() }),
  },
  async countries() {
    const countries = (await read<{ id: number; name: string }[]>('nord/countries')) ?? []
    return countries.map(({ id, name }) => ({ value: `${id}`, label: name }))
  },
  async servers(countryId) {
    const answer = await read<{ servers: NordServer[] } | NordServer[]>('nord/servers', { countryId })
    const servers = Array.isArray(answer) ? answer : (answer?.servers ?? [])
    return servers
      .filter(nordKeyOf)
      .sort((a, b) => a.load - b.load)
      .map((server) => ({
        value: JSON.stringify([server.hostname, server.station, nordKeyOf(server)]),
        label: `${server.name} · ${server.load} %`,
      }))
  },
  async outbound(server) {
    const [host, address, publicKey] = JSON.parse(server) as string[]
    const account = (await read<{ private_key: string }>('nord/data'))!
    return wireguard(
      `nord-${host!.split('.')[0]}`,
      { secretKey: account.private_key, address: ['10.5.0.2/32'] },
      { publicKey, endpoint: `${address}:51820` },
    )
  },
}

const pia: Provider = {
  name: 'PIA',
  account: async () => (await api.postForm<{ accountHint: string } | null>('xray/pia/data'))?.accountHint,
  signOut: () => api.postForm('xray/pia/del'),
  signIn: {
    note: 'vpn.piaNote',
    start: { username: '', password: '' },
    fields: [
      { key: 'username', label: 'login.name', type: 'text', required: true },
      { key: 'password', label: 'password', type: 'password', required: true },
    ],
    send: (values) => api.postForm('xray/pia/reg', values),
  },
  async countries() {
    const countries = await api.postForm<{ code: string }[]>('xray/pia/countries')
    return countries.map(({ code }) => ({ value: code, label: countryName(code) }))
  },
  async servers(countryCode) {
    const { servers } = await api.postForm<{ servers: { hostname: string; regionName: string }[] }>(
      'xray/pia/servers',
      { countryCode },
    )
    return servers.map(({ hostname, regionName }) => ({ value: hostname, label: `${regionName} · ${hostname}` }))
  },
  async outbound(hostname) {
    const { tag, secretKey, address, publicKey, endpoint } = await api.postForm<Record<string, string>>(
      'xray/pia/addKey',
      { hostname },
    )
    return wireguard(tag!, { secretKey, address: [address] }, { publicKey, endpoint })
  },
}

export const providers = [warp, nord, pia]

/** What can be changed about the panel's device at WARP. */
export interface Warp {
  /** Days after which it gets another address; 0 is never. */
  interval: number
  license: string
}
export async function readWarp(): Promise<Warp> {
  const [account, { warpUpdateInterval }] = await Promise.all([
    warpAccount(),
    api.post<{ warpUpdateInterval: number }>('setting/all'),
  ])
  return { interval: warpUpdateInterval, license: account?.license_key ?? '' }
}
export async function saveWarp({ interval, license }: Warp, stored: Warp) {
  if (license.trim() !== stored.license) await read('warp/license', { license: license.trim() })
  if (interval !== stored.interval) await read('warp/interval', { interval: `${interval}` })
}
/** Gives a warning if something went wrong on the way. */
export const changeWarpAddress = async () => (await read<{ warning?: string }>('warp/changeIp'))?.warning
