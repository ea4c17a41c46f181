// What people type, read as they mean it. Where that can't be told, a number is NaN.

/** Blanks, and the unseen marks for the direction of text. */
const leftover = '[\\s\\u061c\\u200b\\u200e\\u200f\\u202a-\\u202e\\u2060\\u2066-\\u2069]+'
const leftovers = new RegExp(`^${leftover}|${leftover}$`, 'g')

/**
 * Without what pasting and the keyboards of phones leave around a value. Several lines stay as they are, as the first
 * may be indented. The panel reads what callers of its API send by the same rule.
 */
export function asMeant(text: string) {
  const inner = text.replace(leftovers, '')
  return inner.includes('\n') ? text : inner
}

export const westernDigits = (text: string) => text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))

/** Keyboards for Arabic, Persian and Chinese have digits and signs of their own. */
const western = (text: string) => westernDigits(asMeant(text).normalize('NFKC')).replace(/[٫。]/g, '.')

export const wholeNumberOf = (text: string) => (/^[+-]?\d+$/.test(western(text)) ? Number(western(text)) : NaN)

/** "1.5" and "1,5" are the same. "1,500" and "1.500" are a thousand times more in one country than in the next. */
export function decimalOf(text: string) {
  const number = western(text).replace(',', '.')
  const ambiguous = /^[+-]?[1-9]\d{0,2}\.\d{3}$/.test(number)
  return !ambiguous && /^[+-]?(\d+\.?\d*|\.\d+)$/.test(number) ? Number(number) : NaN
}

/** Bytes. They are meant in GB, unless another unit stands behind the number, as in "500 MB". */
export function bytesOf(text: string) {
  const latin = western(text).replace(/[кмгтб]/gi, (letter) => 'kmgtb'['кмгтб'.indexOf(letter.toLowerCase())]!)
  const [, number = '', unit = 'g'] = /^([^a-z]*)(?:([kmgt])i?b?)?$/i.exec(latin) ?? []
  return Math.round(decimalOf(number) * 1024 ** (1 + 'kmgt'.indexOf(unit.toLowerCase())))
}

/** The code of a second factor; apps show it in two halves. */
export const codeOf = (text: string) => western(text).replace(/\s/g, '')

/** JSON without the comments that the core allows. Everything else keeps its place, also in messages about faults. */
export const withoutComments = (json: string) =>
  json.replace(/("(?:\\.|[^"\\])*")|\/\/.*|#.*|\/\*[^]*?\*\//g, (all, text) => text ?? all.replace(/./g, ' '))

export const linesOf = (text: string) => text.split('\n').flatMap((line) => asMeant(line) || [])

/** Apart at blanks, commas and semicolons. A regular expression may hold those, and goes on to the end of its line. */
export const wordsOf = (text: string) =>
  linesOf(text)
    .flatMap((line) => line.match(/regexp:.*|[^\s,;،؛，、；]+/g) ?? [])
    .flatMap((word) => asMeant(word) || [])
