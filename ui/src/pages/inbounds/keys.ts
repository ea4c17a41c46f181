import { letters, randomBytes } from '../../lib/random'
import { newKeyPair, publicKeyOf } from '../../lib/x25519'

export const hex = (count: number) =>
  Array.from(randomBytes(count), (byte) => byte.toString(16).padStart(2, '0')).join('')
export const base64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
export const password = () => letters(20)

const urlSafe = (key: Uint8Array) => base64(key).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')

/** A private key as REALITY writes it. */
export const newRealityKey = () => urlSafe(newKeyPair().privateKey)
/** Empty for a text that is no such key. */
export function publicRealityKey(privateKey: string) {
  if (!/^[\w-]{43}$/.test(privateKey)) return ''
  const bytes = atob(privateKey.replaceAll('-', '+').replaceAll('_', '/'))
  return urlSafe(publicKeyOf(Uint8Array.from(bytes, (letter) => letter.charCodeAt(0))))
}

/** A private key as WireGuard writes it. */
export const newTunnelKey = () => base64(newKeyPair().privateKey)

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
