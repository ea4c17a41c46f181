// One-time codes as authenticator apps make them. Browsers give their own hashes to HTTPS pages only, so SHA-1 is here.

const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'

/** 32 letters hold 160 bits, as long as the hash. */
export const newSecret = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(32)), (byte) => letters[byte % 32]).join('')

export const otpAddress = (secret: string, issuer: string, account: string) =>
  `otpauth://totp/${encodeURIComponent(`${issuer}:${account}`)}?secret=${secret}&issuer=${encodeURIComponent(issuer)}`

function bytesOf(secret: string) {
  const bits = Array.from(secret, (letter) => letters.indexOf(letter).toString(2).padStart(5, '0')).join('')
  return (bits.match(/.{8}/g) ?? []).map((byte) => parseInt(byte, 2))
}

function sha1(message: number[]): number[] {
  const blocks = new DataView(new ArrayBuffer(Math.ceil((message.length + 9) / 64) * 64))
  ;[...message, 0x80].forEach((byte, index) => blocks.setUint8(index, byte))
  blocks.setUint32(blocks.byteLength - 4, message.length * 8)

  const turn = (word: number, by: number) => (word << by) | (word >>> (32 - by))
  const state: [number, number, number, number, number] = [0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0]
  for (let start = 0; start < blocks.byteLength; start += 64) {
    const words = Array.from({ length: 16 }, (_, index) => blocks.getInt32(start + index * 4))
    for (let i = 16; i < 80; i++) words.push(turn(words[i - 3]! ^ words[i - 8]! ^ words[i - 14]! ^ words[i - 16]!, 1))
    let [a, b, c, d, e] = state
    for (const [i, word] of words.entries()) {
      const [mix, constant] =
        i < 20
          ? [(b & c) | (~b & d), 0x5a827999]
          : i < 40
            ? [b ^ c ^ d, 0x6ed9eba1]
            : i < 60
              ? [(b & c) | (b & d) | (c & d), 0x8f1bbcdc]
              : [b ^ c ^ d, 0xca62c1d6]
      ;[a, b, c, d, e] = [(turn(a, 5) + mix + e + constant + word) | 0, a, turn(b, 30), c, d]
    }
    ;[a, b, c, d, e].forEach((word, index) => (state[index] = (state[index]! + word) | 0))
  }
  return state.flatMap((word) => [24, 16, 8, 0].map((shift) => (word >>> shift) & 255))
}

function hmac(key: number[], message: number[]) {
  const padded = Array.from({ length: 64 }, (_, index) => key[index] ?? 0)
  const inner = sha1([...padded.map((byte) => byte ^ 0x36), ...message])
  return sha1([...padded.map((byte) => byte ^ 0x5c), ...inner])
}

/** The six digits for a moment in milliseconds. */
export function codeAt(secret: string, time: number): string {
  const step = Math.floor(time / 30_000)
  const counter = [0, 0, 0, Math.floor(step / 2 ** 32), ...[24, 16, 8, 0].map((shift) => (step >>> shift) & 255)]
  const hash = hmac(bytesOf(secret), counter)
  const at = hash[19]! & 15
  const number = ((hash[at]! & 127) << 24) | (hash[at + 1]! << 16) | (hash[at + 2]! << 8) | hash[at + 3]!
  return String(number % 1_000_000).padStart(6, '0')
}

/** The panel, too, takes the codes just before and after. */
export const isCode = (secret: string, code: string, time: number) =>
  [-30_000, 0, 30_000].some((shift) => codeAt(secret, time + shift) === code.trim())
