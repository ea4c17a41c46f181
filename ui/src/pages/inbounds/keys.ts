import { api } from '../../lib/api'
import { letters, randomBytes } from '../../lib/random'

export const hex = (count: number) =>
  Array.from(randomBytes(count), (byte) => byte.toString(16).padStart(2, '0')).join('')
export const base64 = (count: number) => btoa(String.fromCharCode(...randomBytes(count)))
export const password = () => letters(20)

/** An X25519 pair as REALITY writes it. */
export const newPair = () => api.get<{ privateKey: string; publicKey: string }>('server/getNewX25519Cert')

/** A private key as WireGuard writes it. */
export async function newTunnelKey() {
  const { privateKey } = await newPair()
  return privateKey.replaceAll('-', '+').replaceAll('_', '/').padEnd(44, '=')
}

/** Any port from 10,000 on that no inbound has. */
export function freePort(taken: number[]) {
  for (;;) {
    const [high, low] = randomBytes(2)
    const port = 10_000 + ((high! * 256 + low!) % 50_000)
    if (!taken.includes(port)) return port
  }
}

/** How many bytes the key of a method has; 0 for a free password. */
const keySize = (method: string) => (/^2022-.*128/.test(method) ? 16 : /^2022-/.test(method) ? 32 : 0)
export const shadowsocksKey = (method: string) => (keySize(method) ? base64(keySize(method)) : password())
