import { asMeant, westernDigits } from './parse'

/** Letters that are no plain one with a mark, and Arabic ones that Persian keyboards have as others. */
const alike: Record<string, string> = { ı: 'i', đ: 'd', ł: 'l', ø: 'o', ґ: 'г', ي: 'ی', ى: 'ی', ك: 'ک', ة: 'ه' }

/** As the plainest keyboard has it: "José" becomes "jose". The panel's own search goes by the same rule. */
const plain = (text: string) =>
  westernDigits(text.toLowerCase())
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[ıđłøґيىكة]/g, (letter) => alike[letter]!)

export const contains = (text: string, sought: string) => plain(text).includes(plain(asMeant(sought)))
export const beginsWith = (text: string, sought: string) => plain(text).startsWith(plain(sought))
