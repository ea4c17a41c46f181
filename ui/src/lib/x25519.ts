import { randomBytes } from './random'

// Browsers make such keys themselves only on pages that came over TLS, and a new panel may have none yet.
const prime = 2n ** 255n - 19n
const mod = (value: bigint) => ((value % prime) + prime) % prime

function power(base: bigint, exponent: bigint) {
  let result = 1n
  for (; exponent; exponent >>= 1n, base = mod(base * base)) if (exponent & 1n) result = mod(result * base)
  return result
}

/** The scalar multiplication of RFC 7748 with the base point. */
function multiplied(scalar: bigint) {
  const u = 9n
  let [x2, z2, x3, z3] = [1n, 0n, u, 1n]
  for (let bit = 254n; bit >= 0n; bit--) {
    const swap = (scalar >> bit) & 1n
    if (swap) [x2, x3, z2, z3] = [x3, x2, z3, z2]
    const [a, b, c, d] = [x2 + z2, x2 - z2, x3 + z3, x3 - z3]
    const [aa, bb, da, cb] = [mod(a * a), mod(b * b), mod(d * a), mod(c * b)]
    const e = aa - bb
    x3 = mod((da + cb) ** 2n)
    z3 = mod(u * (da - cb) ** 2n)
    x2 = mod(aa * bb)
    z2 = mod(e * (aa + 121665n * e))
    if (swap) [x2, x3, z2, z3] = [x3, x2, z3, z2]
  }
  return mod(x2 * power(z2, prime - 2n))
}

const numberOf = (bytes: Uint8Array) => bytes.reduceRight((sum, byte) => (sum << 8n) | BigInt(byte), 0n)
const bytesOf = (value: bigint) => Uint8Array.from({ length: 32 }, (_, i) => Number((value >> BigInt(8 * i)) & 255n))

export function publicKeyOf(privateKey: Uint8Array) {
  const clamped = Uint8Array.from(privateKey)
  clamped[0]! &= 248
  clamped[31] = (clamped[31]! & 127) | 64
  return bytesOf(multiplied(numberOf(clamped)))
}

export function newKeyPair() {
  const privateKey = randomBytes(32)
  privateKey[0]! &= 248
  privateKey[31] = (privateKey[31]! & 127) | 64
  return { privateKey, publicKey: publicKeyOf(privateKey) }
}
