export const randomBytes = (count: number) => crypto.getRandomValues(new Uint8Array(count))

/** Small letters and digits. */
export const letters = (length: number) => Array.from(randomBytes(length), (byte) => (byte % 36).toString(36)).join('')

/** `crypto.randomUUID` is missing on plain HTTP. */
export function uuid() {
  const bytes = randomBytes(16)
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
}

/** A whole number from `least` to `most`, which are less than 2^32 apart. */
export function randomBetween(least: number, most: number) {
  const [number] = crypto.getRandomValues(new Uint32Array(1))
  return least + Math.floor((number! / 2 ** 32) * (most - least + 1))
}
