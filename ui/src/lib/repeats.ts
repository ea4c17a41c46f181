import { t } from './i18n.svelte'
import { uuid } from './random'
import { toast } from './toast.svelte'

type Body = BodyInit | null | undefined

/**
 * So long a change without an answer counts as the same when it is asked for again; after that, somebody may want it
 * once more. While a phone is locked, no time passes here.
 */
const memory = 15 * 60_000
interface Try {
  key: string
  /** Its answer will never come. */
  isLost?: boolean
}
/** The changes that have found no answer yet, by what they ask for. */
const unanswered = new Map<string, Try>()

/** Once `change` is made, whoever asks again for what was lost before it wants that once more. */
export function outdateLost(change: Promise<unknown>) {
  const lost = [...unanswered].filter(([, { isLost }]) => isLost)
  const forget = () => lost.forEach(([asked, one]) => unanswered.get(asked) === one && unanswered.delete(asked))
  change.then(forget, () => undefined)
}

let found = 0
/** How many changes were asked for again, and had been made at the first try. */
export const foundMade = () => found

const written = (body: Body) => {
  if (!(body instanceof FormData)) return String(body ?? '')
  const told = (value: FormDataEntryValue) =>
    value instanceof File ? [value.name, value.size, value.lastModified] : value
  return JSON.stringify([...body].map(([name, value]) => [name, told(value)]))
}

/** The browser would put another boundary between the fields each time. */
function encoded(form: FormData, boundary: string) {
  const escaped = (name: string) => name.replace(/["\r\n]/g, encodeURIComponent)
  const parts = [...form].flatMap(([name, value]) => {
    const file = value instanceof File ? `; filename="${escaped(value.name)}"` : ''
    return [`--${boundary}\r\nContent-Disposition: form-data; name="${escaped(name)}"${file}\r\n\r\n`, value, '\r\n']
  })
  return new Blob([...parts, `--${boundary}--\r\n`], { type: `multipart/form-data; boundary=${boundary}` })
}

/** A lost session or token is mended first, a proxy may speak for the panel, and an answer may break off. */
function isAnswer({ ok, status }: Response, body: string) {
  if (!ok) return status < 500 && status !== 401 && status !== 403
  try {
    JSON.parse(body)
    return true
  } catch {
    return false
  }
}

/**
 * Sends a change so that the panel makes it once, however often it arrives. It has a key of its own, which it keeps
 * until an answer has come, also when the operator asks for the same again.
 */
export async function sendOnce(path: string, body: Body, send: (key: string, body: Body) => Promise<Response>) {
  const change = `${path}\n${written(body)}`
  const earlier = unanswered.get(change)
  const one: Try = { key: earlier?.key ?? uuid() }
  const forget = () => unanswered.get(change)?.key === one.key && unanswered.delete(change)
  if (!earlier) setTimeout(forget, memory)
  unanswered.set(change, one)
  try {
    const response = await send(one.key, body instanceof FormData ? encoded(body, one.key) : body)
    const text = await response.text()
    one.isLost = !isAnswer(response, text)
    if (!one.isLost) forget()
    if (earlier?.isLost && response.ok && response.headers.has('Idempotent-Replayed')) {
      found++
      toast(t('change.once'), 'error')
    }
    return new Response(text, response)
  } catch (error) {
    one.isLost = true
    throw error
  }
}
