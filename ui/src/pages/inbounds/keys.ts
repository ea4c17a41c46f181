import { api } from '../../lib/api'
import { letters, randomBytes } from '../../lib/random'

export const hex = (count: number) =>
  Array.from(randomBytes(count), (byte) => byte.toString(16).padStart(2, '0')).join('')
export const base64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
export const password = () => letters(20)

/** As REALITY writes them. */
export const newKeyPair = () => api.get<{ privateKey: string; publicKey: string }>('server/getNewX25519Cert')

/** A private key as WireGuard writes it. */
export async function newTunnelKey() {
  const { privateKey } = await newKeyPair()
  return `${privateKey.replaceAll('-', '+').replaceAll('_', '/')}=`
}

/** Any port that no inbound has, below those that the system hands to outgoing connections. */
export function freePort(taken: number[]) {
  for (;;) {
    const [high, low] = randomBytes(2)
    const port = 20_000 + ((high! * 256 + low!) % 12_768)
    if (!taken.includes(port)) return port
  }
}

/** How many bytes the key of a method has; 0 for a free password. */
export const keySize = (method: string) => (/^2022-.*128/.test(method) ? 16 : /^2022-/.test(method) ? 32 : 0)
export const shadowsocksKey = (method: string) => (keySize(method) ? base64(randomBytes(keySize(method))) : password())
