import { randomBytes } from './random'
import { sha256 } from './sha256'

// A certificate signed by itself, for servers that have none: a key on the curve P-256 and the least of X.509 around it.

type Point = [bigint, bigint] | undefined
const prime = 2n ** 256n - 2n ** 224n + 2n ** 192n + 2n ** 96n - 1n
const order = 0xffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551n
const base: Point = [
  0x6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296n,
  0x4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5n,
]

const mod = (value: bigint, by: bigint) => ((value % by) + by) % by
function inverse(value: bigint, by: bigint) {
  let [a, b, x, y] = [mod(value, by), by, 1n, 0n]
  while (a > 1n) {
    const times = b / a
    ;[a, b, x, y] = [b - times * a, a, y - times * x, x]
  }
  return mod(x, by)
}
function sum(p: Point, q: Point): Point {
  if (!p || !q) return p ?? q
  if (p[0] === q[0] && p[1] !== q[1]) return undefined
  const slope =
    p[0] === q[0] ? 3n * (p[0] ** 2n - 1n) * inverse(2n * p[1], prime) : (q[1] - p[1]) * inverse(q[0] - p[0], prime)
  const x = mod(slope ** 2n - p[0] - q[0], prime)
  return [x, mod(slope * (p[0] - x) - p[1], prime)]
}
function times(factor: bigint): [bigint, bigint] {
  let result: Point
  for (let point: Point = base; factor; factor >>= 1n, point = sum(point, point)) {
    if (factor & 1n) result = sum(result, point)
  }
  return result!
}

const numberOf = (bytes: Uint8Array) => bytes.reduce((all, byte) => (all << 8n) | BigInt(byte), 0n)
const bytesOf = (value: bigint) =>
  Uint8Array.from({ length: 32 }, (_, i) => Number((value >> BigInt(248 - 8 * i)) & 255n))
const secret = () => 1n + (numberOf(randomBytes(40)) % (order - 1n))

const joined = (...parts: ArrayLike<number>[]) => Uint8Array.from(parts.flatMap((part) => Array.from(part)))
/** One element of DER. */
function der(tag: number, ...parts: ArrayLike<number>[]) {
  const content = joined(...parts)
  const { length } = content
  return joined(
    [tag],
    length < 128 ? [length] : length < 256 ? [129, length] : [130, length >> 8, length & 255],
    content,
  )
}
const list = (...parts: Uint8Array[]) => der(0x30, ...parts)
const bits = (content: Uint8Array) => der(3, [0], content)
/** A positive number: no leading zeros but the one that keeps it from being negative. */
function whole(bytes: Uint8Array) {
  const digits = bytes.subarray(bytes.findIndex(Boolean))
  return der(2, digits[0]! & 128 ? [0] : [], digits)
}
const text = (value: string) => new TextEncoder().encode(value)
const moment = (date: Date) => der(0x17, text(`${date.toISOString().slice(2, 19).replace(/[-T:]/g, '')}Z`))

const ecdsaWithSha256 = list(der(6, [0x2a, 0x86, 0x48, 0xce, 0x3d, 4, 3, 2]))
const keyOnP256 = list(der(6, [0x2a, 0x86, 0x48, 0xce, 0x3d, 2, 1]), der(6, [0x2a, 0x86, 0x48, 0xce, 0x3d, 3, 1, 7]))
const subjectAltName = der(6, [0x55, 0x1d, 0x11])
const commonName = der(6, [0x55, 4, 3])

function signed(content: Uint8Array, key: bigint) {
  const once = secret()
  const r = mod(times(once)[0], order)
  const s = mod(inverse(once, order) * (numberOf(sha256(content)) + r * key), order)
  return list(content, ecdsaWithSha256, bits(list(whole(bytesOf(r)), whole(bytesOf(s)))))
}
function pem(kind: string, content: Uint8Array) {
  const lines = btoa(String.fromCharCode(...content)).match(/.{1,64}/g)!
  return [`-----BEGIN ${kind}-----`, ...lines, `-----END ${kind}-----`]
}

/** The lines of certificate and key, good for ten years, and the hash by which clients know it. */
export function selfSigned(host: string) {
  const key = secret()
  const [x, y] = times(key)
  const open = bits(joined([4], bytesOf(x), bytesOf(y)))
  const name = list(der(0x31, list(commonName, der(0x0c, text(host)))))
  const now = new Date()
  const end = new Date(now.getTime() + 3650 * 86_400_000)
  const names = list(subjectAltName, der(4, list(der(0x82, text(host)))))
  const certificate = signed(
    list(
      der(0xa0, der(2, [2])),
      whole(joined([1], randomBytes(15))),
      ecdsaWithSha256,
      name,
      list(moment(now), moment(end)),
      name,
      list(keyOnP256, open),
      der(0xa3, list(names)),
    ),
    key,
  )
  // Some libraries refuse a private key that doesn't hold the public one, too.
  const pair = list(der(2, [1]), der(4, bytesOf(key)), der(0xa1, open))
  const hidden = list(der(2, [0]), keyOnP256, der(4, pair))
  return {
    certificate: pem('CERTIFICATE', certificate),
    key: pem('PRIVATE KEY', hidden),
    hash: Array.from(sha256(certificate), (byte) => byte.toString(16).padStart(2, '0')).join(''),
  }
}
